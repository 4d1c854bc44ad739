import { isPlaceShown, onPlacesChange } from "./places";
import { isWindowSeen, onWindowSight } from "./window-sight";

export interface ToastAction {
  label: string;
  onClick: () => void;
}

export interface ToastOptions {
  text: string;
  title?: string;
  tone?: "info" | "success" | "warning" | "error";
  /** Milliseconds on screen; null stays until closed. An error stays, everything else 6 s, when absent. */
  duration?: number | null;
  /** Showing the same id again replaces the toast in place. */
  id?: string;
  action?: ToastAction;
  /** Shown there by `ToastsOf` while that place is on the screen, and over the page while it isn't. */
  place?: string;
  /** Says nothing anywhere else, as a question about what the place shows. */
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
const listeners = new Set<() => void>();

function change(next: readonly ToastRecord[]) {
  toasts = next;
  for (const listener of listeners) listener();
}

// A message moves along with what is on the screen, and has its full time where it is read.
onPlacesChange(() => {
  if (!toasts.some(({ place }) => place)) return;
  change([...toasts]);
  for (const { id, place } of toasts) if (place && !timers.has(id)) toast.resume(id);
});
onWindowSight(() => {
  for (const { id } of toasts) toast.resume(id);
});

/** Short messages over the page or at their own place, usable from anywhere; `Toaster` and `ToastsOf` show them. */
export const toast = {
  /** Answers the toast's id. */
  show(options: ToastOptions): string {
    const record: ToastRecord = { tone: "info", ...options, id: options.id ?? `toast-${++counter}` };
    const known = toasts.some(({ id }) => id === record.id);
    change(known ? toasts.map((other) => (other.id === record.id ? record : other)) : [...toasts, record]);
    toast.resume(record.id);
    return record.id;
  },
  dismiss(id: string) {
    toast.hold(id);
    if (toasts.some((other) => other.id === id)) change(toasts.filter((other) => other.id !== id));
  },
  /** Keeps a toast on screen while someone reads it. */
  hold(id: string) {
    clearTimeout(timers.get(id));
    timers.delete(id);
  },
  resume(id: string) {
    toast.hold(id);
    const record = toasts.find((other) => other.id === id);
    // Nobody looks at a hidden window.
    if (!record || !isWindowSeen()) return;
    const duration = record.duration === undefined ? (record.tone === "error" ? null : SHOWN_MS) : record.duration;
    if (duration !== null)
      timers.set(
        id,
        setTimeout(() => expire(record), duration),
      );
  },
  list: () => toasts,
  /** Those that have no place on the screen. */
  overPage: (all: readonly ToastRecord[]) =>
    all.filter(({ place, onlyThere }) => !place || (!onlyThere && !isPlaceShown(place))),
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
};

function expire({ id, tone, place }: ToastRecord): void {
  toast.hold(id);
  // What failed where nobody saw it waits to be read.
  if (tone !== "error" || !place || isPlaceShown(place)) toast.dismiss(id);
}
