import { X } from "lucide-react";
import type { ReactNode } from "react";
import { Button, IconButton, Popover } from "../ui";
import styles from "./OverlaySwitch.module.css";
import { ChevronDownIcon } from "./toolbar-icons";

interface Props {
  label: string;
  icon?: ReactNode;
  /** The tooltip, which says what the overlay draws. */
  title: string;
  on: boolean;
  onToggle: () => void;
  /** The name of the button that opens the settings. Default: `title`. */
  menuTitle?: string;
  /** The settings, which open in a popover. */
  children?: ReactNode | ((close: () => void) => ReactNode);
}

/** A button that switches a chart overlay on or off, and a small button beside it that opens the overlay's settings. */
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

/** The title of an `OverlaySwitch`'s popover, with a button that closes the popover. */
export const OverlayTitle = (props: { title: string; closeLabel: string; onClose: () => void }) => (
  <header className={styles.title}>
    <b>{props.title}</b>
    <IconButton label={props.closeLabel} icon={<X />} onClick={props.onClose} />
  </header>
);

/** A setting for the popover of an `OverlaySwitch`: the name of the setting, and its control below. */
export const OverlaySetting = ({ name, children }: { name: string; children: ReactNode }) => (
  <fieldset className={styles.setting}>
    <legend>{name}</legend>
    {children}
  </fieldset>
);

/** A short text that explains the overlay. Place this text below the overlay's settings. */
export const OverlayNote = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>;
