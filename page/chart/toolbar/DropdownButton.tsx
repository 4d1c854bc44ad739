import type { ButtonHTMLAttributes, ReactNode, Ref } from "react";
import { ChevronDownIcon } from "../../controls/toolbar-icons";
import styles from "./ChartToolbar.module.css";

interface Props extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "title"> {
  title: string;
  /** What is chosen, where the button shows it. */
  value?: string;
  icon?: ReactNode;
  /** Marks that something in the menu is on. */
  badge?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

/** What opens a menu of the toolbar; made for the trigger of `Menu` and `Popover`. */
export function DropdownButton({ title, value, icon, badge = false, children, ...button }: Props) {
  return (
    <button
      type="button"
      {...button}
      className={styles.dropdown}
      aria-label={value ? `${title}: ${value}` : title}
      data-tooltip={title}
    >
      {icon}
      {badge && <span className={styles.dot} />}
      {children}
      <ChevronDownIcon className={styles.chevron} />
    </button>
  );
}
