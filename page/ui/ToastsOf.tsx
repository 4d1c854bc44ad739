import { X } from "lucide-react";
import { useEffect, useRef, useSyncExternalStore } from "react";
import { IconButton } from "./Button";
import { classes } from "./classes";
import { PANEL_MESSAGE } from "./free-place";
import { watchPlace } from "./places";
import { TOAST_ICONS, ToastButton } from "./Toaster";
import styles from "./ToastsOf.module.css";
import { type ToastRecord, toast } from "./toast";

interface ToastsOfProps {
  place: string;
  closeLabel: string;
  className?: string;
}

/**
 * Shows the messages of one part of the page, usually a panel. Render this component directly in the element of that
 * part: while this parent element is hidden, `Toaster` shows the messages over the page instead.
 */
export function ToastsOf({ place, closeLabel, className }: ToastsOfProps) {
  const all = useSyncExternalStore(toast.subscribe, toast.list);
  const isQuestion = ({ action }: ToastRecord) => Number(action !== undefined);
  // Show messages with a button first, because the last ones are out of sight if there are many messages.
  const toasts = all.filter((record) => record.place === place).sort((a, b) => isQuestion(b) - isQuestion(a));
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = list.current?.parentElement;
    return element ? watchPlace(place, element) : undefined;
  }, [place]);
  return (
    <div ref={list} {...PANEL_MESSAGE} className={classes(styles.list, className)} aria-live="polite">
      {toasts.map(({ id, tone, text, action, duration }) => (
        <div
          key={id}
          className={classes(styles.line, action && styles.question)}
          data-tone={tone}
          role={tone === "error" || tone === "warning" ? "alert" : "status"}
        >
          {TOAST_ICONS[tone]}
          <span className={styles.text}>{text}</span>
          {action && <ToastButton id={id} action={action} />}
          {!duration && <IconButton size="small" label={closeLabel} icon={<X />} onClick={() => toast.dismiss(id)} />}
        </div>
      ))}
    </div>
  );
}
