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
  /** The name and tooltip of the close button in the title bar. */
  closeLabel: string;
  /** A small button directly after the title. */
  titleButton?: ReactNode;
  subtitle?: ReactNode;
  icon?: ReactNode;
  /** The buttons at the bottom. Put the main button last. */
  footer?: ReactNode;
  children: ReactNode;
  size?: "small" | "medium" | "large";
  /**
   * What closes the dialog:
   * - "button": only its own buttons.
   * - "escape" (default): also Escape.
   * - "anywhere": also Escape and a click outside the dialog.
   */
  dismiss?: "button" | "escape" | "anywhere";
  className?: string;
}

export const Dialog = (props: DialogProps) => <Frame {...props} />;

export interface MovableDialogProps extends DialogProps {
  /** The tooltip of the title bar. Should say that the dialog can be moved. */
  dragHint?: string;
  /**
   * The id under which the dialog's position is stored, so that the dialog opens there again, even after a restart.
   * Without an id, the dialog opens in the middle.
   */
  positionId?: string;
}

/** A dialog that the user can drag by its title bar, but not completely out of the window. */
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
              // Focus the dialog instead of its first button. Radix doesn't call this handler if a field has
              // `autoFocus`.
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
 * Returns a handler that moves the focus back to the element that had it before the dialog opened, so that the user can
 * go on with the keyboard. Radix does this only for dialogs that are opened by its own trigger component.
 */
function useFocusReturn(open: boolean) {
  const former = useRef<{ wasOpen: boolean; focused: Element | null }>({ wasOpen: false, focused: null });
  // Read the focus during rendering, because a field in the dialog can take the focus as soon as it is mounted.
  if (open !== former.current.wasOpen) {
    const focused = open ? document.activeElement : former.current.focused;
    former.current = { wasOpen: open, focused };
    if (open && !focused?.closest(`.${styles.dialog}`)) behindDialogs = focused;
  }
  return (event: Event) => {
    event.preventDefault();
    const { focused } = former.current;
    // If the element that had the focus is gone, for example because it was in another dialog that has closed, focus
    // the element that had the focus before the first dialog opened.
    const target = focused?.isConnected ? focused : behindDialogs;
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
  };
}

let behindDialogs: Element | null = null;

/** Returns true if a field uses Escape itself, for example to restore its text. The dialog must then stay open. */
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
  /** True if the action can't be undone. The confirm button is then red. */
  danger?: boolean;
  confirmDisabled?: boolean;
}

/** Asks the user to confirm an action. "Cancel" gets the focus, so that an accidental Enter doesn't confirm. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { open, title, children, confirmLabel, cancelLabel, onConfirm, onCancel, danger, confirmDisabled } = props;
  const cancel = useRef<HTMLButtonElement>(null);
  const giveFocusBack = useFocusReturn(open);
  return (
    <Kit.Root open={open} onOpenChange={(next) => !next && onCancel()}>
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
              <Button ref={cancel} onClick={onCancel}>
                {cancelLabel}
              </Button>
              <Button variant={danger ? "danger" : "primary"} disabled={confirmDisabled} onClick={onConfirm}>
                {confirmLabel}
              </Button>
            </footer>
          </Kit.Content>
        </Kit.Overlay>
      </Kit.Portal>
    </Kit.Root>
  );
}
