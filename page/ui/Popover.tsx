import { Popover as Kit } from "radix-ui";
import { type ReactElement, type ReactNode, useState } from "react";
import { classes } from "./classes";
import styles from "./Popover.module.css";

export interface PopoverProps {
  /** The button that opens the popover. */
  trigger: ReactElement;
  /** The name of the popover, for screen readers. */
  label: string;
  /** The content, or a function that returns the content. The function can pass `close` to a button. */
  children: ReactNode | ((close: () => void) => ReactNode);
  /** Opens or closes the popover from outside. Default: the popover opens and closes by itself. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Called when Escape closes the popover, for example to close the dialog around the popover, too. */
  onEscape?: () => void;
  side?: "bottom" | "top" | "left" | "right";
  align?: "start" | "center" | "end";
  className?: string;
}

export function Popover(props: PopoverProps) {
  const { trigger, label, children, open, onOpenChange, onEscape, side = "bottom", align = "start", className } = props;
  const [own, setOwn] = useState(false);
  const change = (next: boolean) => {
    setOwn(next);
    onOpenChange?.(next);
  };
  return (
    <Kit.Root open={open ?? own} onOpenChange={change}>
      <Kit.Trigger asChild>{trigger}</Kit.Trigger>
      <Kit.Portal>
        <Kit.Content
          aria-label={label}
          className={classes(styles.popover, className)}
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          onEscapeKeyDown={onEscape}
          onOpenAutoFocus={(event) => {
            // Radix would focus the first button. If a button in the popover can cost money, focus the popover instead,
            // so that an accidental Enter or Space doesn't send an order.
            const popover = event.currentTarget as HTMLElement;
            if (!popover.querySelector("[data-money]")) return;
            event.preventDefault();
            popover.focus();
          }}
        >
          {typeof children === "function" ? children(() => change(false)) : children}
        </Kit.Content>
      </Kit.Portal>
    </Kit.Root>
  );
}
