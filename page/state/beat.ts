import { steadyNow } from "../../src/page-api/steady-clock";

/**
 * The shortest time between two "beats". At each beat, all parts of the screen that have changed are redrawn together.
 * The eye can't follow faster changes.
 */
export const BEAT_MS = 100;
/** If the user hasn't touched the terminal for `untouchedMs`, there is only one beat every `beatMs`. */
const SLOWER_BEATS = [
  { untouchedMs: 300_000, beatMs: 1000 },
  { untouchedMs: 30_000, beatMs: 500 },
];

const waiting = new Set<BeatView>();
let timer: ReturnType<typeof setTimeout> | undefined;
let nextMs = Number.POSITIVE_INFINITY;
let lastMs = Number.NEGATIVE_INFINITY;
let touchedMs = steadyNow();

/**
 * A part of the screen that changes by itself, such as a price, a profit or a clock. All these parts are redrawn
 * together, so that the window is repainted only once: in an idle terminal, repainting is most of the work. Don't use
 * this class for code that checks alerts or sends orders, because that code must never wait.
 */
export class BeatView {
  /** The earliest time at which this part of the screen is redrawn. Infinity while its data hasn't changed. */
  dueMs = Number.POSITIVE_INFINITY;
  private _shownMs = Number.NEGATIVE_INFINITY;

  constructor(private readonly _show: () => void) {}

  /**
   * Call when the data of this part of the screen has changed. The part is redrawn at the next beat, together with all
   * others that have changed, but at the earliest `afterMs` after it was last redrawn.
   */
  changed(afterMs = BEAT_MS): void {
    const dueMs = this._shownMs + afterMs;
    if (dueMs >= this.dueMs) return;
    this.dueMs = dueMs;
    waiting.add(this);
    plan();
  }

  /** Redraws this part of the screen immediately, without waiting for the next beat. */
  show(): void {
    this._forget();
    this._shownMs = steadyNow();
    this._show();
  }

  end(): void {
    this._forget();
    if (waiting.size > 0) return;
    clearTimeout(timer);
    nextMs = Number.POSITIVE_INFINITY;
    lastMs = Number.NEGATIVE_INFINITY;
  }

  private _forget(): void {
    this.dueMs = Number.POSITIVE_INFINITY;
    waiting.delete(this);
  }
}

type Subscribe = (redraw: () => void) => () => void;

/**
 * Wraps the `subscribe` function of an external store (see `useSyncExternalStore`), so that changes of the store don't
 * redraw its components at once, but at the next beat, together with all other parts of the screen.
 */
export const onBeat =
  (subscribe: Subscribe): Subscribe =>
  (redraw) => {
    const view = new BeatView(redraw);
    const leave = subscribe(() => view.changed());
    return () => {
      leave();
      view.end();
    };
  };

function plan(): void {
  const now = steadyNow();
  const slower = SLOWER_BEATS.find(({ untouchedMs }) => now - touchedMs > untouchedMs);
  const firstMs = Math.min(...Array.from(waiting, ({ dueMs }) => dueMs));
  const dueMs = Math.max(now, lastMs + (slower?.beatMs ?? BEAT_MS), firstMs);
  if (dueMs >= nextMs) return;
  clearTimeout(timer);
  nextMs = dueMs;
  // Don't redraw at once: other parts of the screen may be about to get the same price, and all must change together.
  if (dueMs === now) queueMicrotask(beat);
  else timer = setTimeout(beat, dueMs - now);
}

function beat(): void {
  nextMs = Number.POSITIVE_INFINITY;
  if (waiting.size === 0) return;
  lastMs = steadyNow();
  for (const view of waiting) {
    // Timers can fire a fraction of a millisecond too early, so allow 1 ms.
    if (view.dueMs > lastMs + 1) continue;
    try {
      view.show();
    } catch (error) {
      console.error(error);
    }
  }
  if (waiting.size > 0) plan();
}

/**
 * Call when the user moves the pointer or presses a key. Shows the newest data without waiting for the next slow
 * beat, so that a price is current before the user clicks on it.
 */
function touched(): void {
  touchedMs = steadyNow();
  if (waiting.size === 0) return;
  // Set the timer again even if a beat is already planned: after the computer slept, the old timer can be late.
  nextMs = Number.POSITIVE_INFINITY;
  plan();
}

for (const type of ["pointermove", "pointerdown", "wheel", "keydown", "focus"])
  window.addEventListener(type, touched, { capture: true, passive: true });
