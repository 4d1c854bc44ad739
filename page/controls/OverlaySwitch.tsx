import type { ReactNode } from "react";
import { Button, IconButton, Popover } from "../ui";
import styles from "./OverlaySwitch.module.css";
import { ChevronDownIcon } from "./toolbar-icons";

interface Props {
  label: string;
  icon?: ReactNode;
  /** What it draws. */
  title: string;
  on: boolean;
  onToggle: () => void;
  /** Name of the button that opens the settings. */
  menuTitle?: string;
  /** The settings, in a popover beside the switch. */
  children?: ReactNode | ((close: () => void) => ReactNode);
}

/** Switches something on a chart on and off, with its few settings at hand. */
export function OverlaySwitch({ label, icon, title, on, onToggle, menuTitle = title, children }: Props) {
  return (
    <span className={styles.switch}>
      <Button variant="ghost" icon={icon} title={title} pressed={on} onClick={onToggle}>
        {label}
      </Button>
      {children && (
        <Popover
          label={menuTitle}
          className={styles.menu}
          trigger={<IconButton className={styles.more} label={menuTitle} icon={<ChevronDownIcon />} />}
        >
          {children}
        </Popover>
      )}
    </span>
  );
}

/** One setting of the menu: its name over its control. */
export const OverlaySetting = ({ name, children }: { name: string; children: ReactNode }) => (
  <fieldset className={styles.setting}>
    <legend>{name}</legend>
    {children}
  </fieldset>
);

/** What the overlay shows, in a sentence or two, below its settings. */
export const OverlayNote = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>;
