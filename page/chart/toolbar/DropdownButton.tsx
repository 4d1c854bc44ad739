import type { ButtonHTMLAttributes, ReactNode, Ref } from "react";
import { ChevronDownIcon } from "../../controls/toolbar-icons";
import styles from "./ChartToolbar.module.css";

interface Props extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "title"> {
  title: string;
  /** The current choice, for screen readers. Set this if the button shows the choice. */
  value?: string;
  icon?: ReactNode;
  /** True if something in the menu is switched on. The button then has a dot. */
  badge?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

/** A toolbar button that opens a menu. Use it as the `trigger` of `Menu` or `Popover`. */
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
