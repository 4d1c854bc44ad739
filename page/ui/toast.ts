import { isPlaceInSight, isPlaceShown, onPlacesChange } from "./places";
import { isWindowSeen, onWindowSight } from "./window-sight";

export interface ToastAction {
  label: string;
  onClick: () => void;
}

export interface ToastOptions {
  text: string;
  title?: string;
  tone?: "info" | "success" | "warning" | "error";
  /**
   * How long to show the message, in ms. Null: until the user closes it. Default: null for errors and for messages with
   * a button, otherwise 6000.
   */
  duration?: number | null;
  /** A new message replaces an earlier message with the same id, at the same position. */
  id?: string;
  action?: ToastAction;
  /**
   * The id of the part of the page that the message belongs to, usually a panel (see `watchPlace`). While the panel is
   * visible, `ToastsOf` shows the message there. While the panel is hidden, `Toaster` shows the message over the page.
   */
  place?: string;
  /**
   * True if the message may be shown only in its panel (`place`). While the panel is hidden, the message is hidden,
   * too.
   */
  onlyThere?: boolean;
}

export interface ToastRecord extends ToastOptions {
  id: string;
  tone: NonNullable<ToastOptions["tone"]>;
}

const SHOWN_MS = 6000;

let toasts: readonly ToastRecord[] = [];
let counter = 0;
const timers = new Map<string, ReturnType<typeof setTimeout>>();
/** The messages that the user is reading, so their timers must not start. */
const held = new Set<string>();
const listeners = new Set<() => void>();

function change(next: readonly ToastRecord[]) {
  toasts = next;
  for (const listener of listeners) listener();
}

// When a panel appears or disappears, its messages move between the panel and `Toaster`. An error whose time ended
// while its panel was hidden is still there (see `expire`), but has no timer any more. So start its timer again.
onPlacesChange(() => {
  if (!toasts.some(({ place }) => place)) return;
  change([...toasts]);
  for (const { id, place } of toasts) if (place && !timers.has(id)) startTimer(id);
});
onWindowSight(() => {
  for (const { id } of toasts) startTimer(id);
});

/** Manages the short messages to the user. The components `Toaster` and `ToastsOf` display them. */
export const toast = {
  /** Shows a message, and returns its id for `dismiss`. */
  show(options: ToastOptions): string {
    const record: ToastRecord = { tone: "info", ...options, id: options.id ?? `toast-${++counter}` };
    const known = toasts.some(({ id }) => id === record.id);
    change(known ? toasts.map((other) => (other.id === record.id ? record : other)) : [...toasts, record]);
    startTimer(record.id);
    return record.id;
  },
  dismiss(id: string) {
    stopTimer(id);
    held.delete(id);
    if (toasts.some((other) => other.id === id)) change(toasts.filter((other) => other.id !== id));
  },
  /** Stops the message's timer, so that the message stays while the user reads it. Call `resume` afterwards. */
  hold(id: string) {
    held.add(id);
    stopTimer(id);
  },
  resume(id: string) {
    held.delete(id);
    startTimer(id);
  },
  list: () => toasts,
  /**
   * Returns the messages to show over the page: those without a panel, and those whose panel is hidden. Messages with
   * `onlyThere` are left out, because they may be shown only in their panel.
   */
  overPage: (all: readonly ToastRecord[]) =>
    all.filter(({ place, onlyThere }) => !place || (!onlyThere && !isPlaceShown(place))),
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
};

function stopTimer(id: string): void {
  clearTimeout(timers.get(id));
  timers.delete(id);
}

function startTimer(id: string): void {
  stopTimer(id);
  const record = toasts.find((other) => other.id === id);
  // While the window is hidden, start no timer, because the user can't read the message.
  if (!record || held.has(id) || !isWindowSeen()) return;
  const { tone, action, duration = tone === "error" || action ? null : SHOWN_MS } = record;
  if (duration !== null)
    timers.set(
      id,
      setTimeout(() => expire(record), duration),
    );
}

function expire({ id, tone, place }: ToastRecord): void {
  stopTimer(id);
  // Keep an error while its whole panel is hidden, because the user may not have read the error yet. But if only a part
  // is hidden, remove the error. A window can stay partly beyond the edge for hours, and the user would think that the
  // old error is about the newest order.
  if (tone !== "error" || !place || isPlaceInSight(place)) toast.dismiss(id);
}
