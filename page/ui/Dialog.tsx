import { X } from "lucide-react";
import { Dialog as Kit } from "radix-ui";
import { type HTMLAttributes, type ReactNode, type RefCallback, useRef } from "react";
import { Button, IconButton } from "./Button";
import { classes } from "./classes";
import styles from "./Dialog.module.css";
import { useDialogPosition } from "./dialog-position";

export interface DialogProps {
  open: boolean;
  onClose: () => void;
  title: ReactNode;
  /** Name of the cross in the title bar. */
  closeLabel: string;
  /** A small button right behind the title. */
  titleButton?: ReactNode;
  subtitle?: ReactNode;
  icon?: ReactNode;
  /** Buttons at the bottom, the main one last. */
  footer?: ReactNode;
  children: ReactNode;
  size?: "small" | "medium" | "large" | "wide";
  /** What closes the dialog besides its own buttons: nothing, Escape, or Escape and a press beside it. */
  dismiss?: "button" | "escape" | "anywhere";
  className?: string;
}

export const Dialog = (props: DialogProps) => <Frame {...props} />;

export interface MovableDialogProps extends DialogProps {
  /** Tooltip of the title bar. */
  dragHint?: string;
  /** Keeps the dialog's place under this id over restarts; without one it opens in the middle every time. */
  positionId?: string;
}

/** A dialog that is dragged by its title bar and stays on the screen. */
export function MovableDialog({ dragHint, positionId, ...dialog }: MovableDialogProps) {
  const { attach, titleBar } = useDialogPosition(positionId);
  return <Frame {...dialog} movable={{ attach, titleBar: { ...titleBar, title: dragHint } }} />;
}

interface FrameProps extends DialogProps {
  movable?: { attach: RefCallback<HTMLElement>; titleBar: HTMLAttributes<HTMLElement> };
}

function Frame(props: FrameProps) {
  const { open, onClose, title, closeLabel, titleButton, subtitle, icon, footer, children, movable } = props;
  const { size = "medium", dismiss = "escape", className } = props;
  const giveFocusBack = useFocusReturn(open);
  return (
    <Kit.Root open={open} onOpenChange={(next) => !next && onClose()}>
      <Kit.Portal>
        <Kit.Overlay className={classes(styles.overlay, movable && styles.sheer)}>
          <Kit.Content
            ref={movable?.attach}
            className={classes(styles.dialog, styles[size], className)}
            {...(subtitle ? {} : { "aria-describedby": undefined })}
            onOpenAutoFocus={(event) => {
              // The dialog itself, not its cross: a control that wants the focus has taken it by now.
              event.preventDefault();
              (event.currentTarget as HTMLElement).focus();
            }}
            onCloseAutoFocus={giveFocusBack}
            onEscapeKeyDown={(event) => (dismiss === "button" || takesEscape(event.target)) && event.preventDefault()}
            onInteractOutside={(event) => dismiss !== "anywhere" && event.preventDefault()}
          >
            <header className={classes(styles.titleBar, movable && styles.grip)} {...movable?.titleBar}>
              {icon}
              <div className={styles.titles}>
                <div className={styles.titleLine}>
                  <Kit.Title className={styles.title}>{title}</Kit.Title>
                  {titleButton}
                </div>
                {subtitle && <Kit.Description className={styles.subtitle}>{subtitle}</Kit.Description>}
              </div>
              <IconButton label={closeLabel} icon={<X />} onClick={onClose} />
            </header>
            <div className={styles.body}>{children}</div>
            {footer && <footer className={styles.footer}>{footer}</footer>}
          </Kit.Content>
        </Kit.Overlay>
      </Kit.Portal>
    </Kit.Root>
  );
}

/**
 * For who works with the keyboard: what had the focus when a dialog opened has it again afterwards. The kit only knows
 * triggers of its own.
 */
function useFocusReturn(open: boolean) {
  const former = useRef<{ wasOpen: boolean; focused: Element | null }>({ wasOpen: false, focused: null });
  // While it is rendered: a field of the dialog takes the focus as soon as it is there.
  if (open !== former.current.wasOpen) {
    const focused = open ? document.activeElement : former.current.focused;
    former.current = { wasOpen: open, focused };
    if (open && !focused?.closest(`.${styles.dialog}`)) behindDialogs = focused;
  }
  return (event: Event) => {
    event.preventDefault();
    const { focused } = former.current;
    // The dialog that this one followed is gone, and its buttons with it.
    const target = focused?.isConnected ? focused : behindDialogs;
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
  };
}

let behindDialogs: Element | null = null;

/** A field that Escape sets back is marked so: the dialog around it stays. */
const takesEscape = (target: EventTarget | null) =>
  target instanceof Element && target.closest("[data-takes-escape]") !== null;

export interface ConfirmDialogProps {
  open: boolean;
  title: ReactNode;
  children?: ReactNode;
  confirmLabel: string;
  cancelLabel: string;
  onConfirm: () => void;
  onCancel: () => void;
  /** For what can't be taken back. */
  danger?: boolean;
  /** While the confirmed action runs: both buttons wait. */
  busy?: boolean;
  confirmDisabled?: boolean;
}

/** Asks before something happens; the focus starts on "cancel", so that a stray Enter does nothing. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { open, title, children, confirmLabel, cancelLabel, onConfirm, onCancel, danger, busy, confirmDisabled } =
    props;
  const cancel = useRef<HTMLButtonElement>(null);
  const giveFocusBack = useFocusReturn(open);
  return (
    <Kit.Root open={open} onOpenChange={(next) => !next && !busy && onCancel()}>
      <Kit.Portal>
        <Kit.Overlay className={styles.overlay}>
          <Kit.Content
            role="alertdialog"
            className={classes(styles.dialog, styles.small)}
            {...(children ? {} : { "aria-describedby": undefined })}
            onInteractOutside={(event) => event.preventDefault()}
            onOpenAutoFocus={(event) => {
              event.preventDefault();
              cancel.current?.focus();
            }}
            onCloseAutoFocus={giveFocusBack}
          >
            <header className={styles.titleBar}>
              <Kit.Title className={styles.title}>{title}</Kit.Title>
            </header>
            {children && (
              <Kit.Description asChild>
                <div className={styles.body}>{children}</div>
              </Kit.Description>
            )}
            <footer className={styles.footer}>
              <Button ref={cancel} disabled={busy} onClick={onCancel}>
                {cancelLabel}
              </Button>
              <Button
                variant={danger ? "danger" : "primary"}
                busy={busy}
                disabled={confirmDisabled}
                onClick={onConfirm}
              >
                {confirmLabel}
              </Button>
            </footer>
          </Kit.Content>
        </Kit.Overlay>
      </Kit.Portal>
    </Kit.Root>
  );
}
