import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useSyncExternalStore } from "react";
import { Button, IconButton } from "./Button";
import { useFreePlace } from "./free-place";
import styles from "./Toaster.module.css";
import { type ToastAction, type ToastRecord, toast } from "./toast";

export const TOAST_ICONS = {
  info: <Info />,
  success: <CircleCheck />,
  warning: <TriangleAlert />,
  error: <CircleAlert />,
};

interface ToasterProps {
  label: string;
  closeLabel: string;
  /** Messages that stay longer than toasts. They are shown below the toasts. */
  children?: ReactNode;
}

/**
 * Shows all messages that don't belong to a visible panel, in a corner over the page. Mount this component only once.
 */
export function Toaster({ label, closeLabel, children }: ToasterProps) {
  const toasts = toast.overPage(useSyncExternalStore(toast.subscribe, toast.list));
  const place = useRef<HTMLElement>(null);
  useFreePlace(place);
  return (
    <section ref={place} className={styles.toaster} aria-label={label} aria-live="polite">
      {/* Show the newest message first, because the last ones are out of sight if there are many messages. */}
      {toasts.toReversed().map((record) => (
        <Toast key={record.id} record={record} closeLabel={closeLabel} />
      ))}
      {children}
    </section>
  );
}

function Toast({ record, closeLabel }: { record: ToastRecord; closeLabel: string }) {
  const { id, tone, title, text, action } = record;
  const hold = () => toast.hold(id);
  const resume = () => toast.resume(id);
  // Restart the message's timer when this component is removed. The message may have moved to its panel while the
  // pointer was on it, and then no event says that the pointer has left.
  useEffect(() => () => toast.resume(id), [id]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hovering only keeps the message on screen
    <div
      className={styles.toast}
      data-tone={tone}
      role={tone === "error" || tone === "warning" ? "alert" : "status"}
      onPointerEnter={hold}
      onPointerLeave={resume}
      onFocus={hold}
      onBlur={resume}
    >
      {TOAST_ICONS[tone]}
      <div className={styles.body}>
        <div className={styles.text}>
          {title && <strong>{title}</strong>}
          {text}
        </div>
        {action && <ToastButton id={id} action={action} />}
      </div>
      <IconButton size="small" label={closeLabel} icon={<X />} onClick={() => toast.dismiss(id)} />
    </div>
  );
}

/**
 * The button of a message, which may send an order. When the message disappears, the next message's button can move to
 * the same place. `data-money` contains the message's id, so that `guardPresses` notices this and ignores a press that
 * was meant for the earlier button.
 */
export const ToastButton = ({ id, action }: { id: string; action: ToastAction }) => (
  <Button
    size="small"
    data-money={id}
    onClick={() => {
      toast.dismiss(id);
      action.onClick();
    }}
  >
    {action.label}
  </Button>
);
