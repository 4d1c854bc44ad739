import { steadyNow } from "../../src/page-api/steady-clock";

/** The eye follows no candle faster than this; no view is shown more often. */
export const BEAT_MS = 100;
/** Whoever only watches reads no faster, and after a while hardly anybody does. */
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
 * Something on the screen that changes by itself, such as a price, a profit or a clock. All of it changes at one beat, in
 * one task and so in one frame: each frame paints the window, and a terminal left alone does little else. What only
 * shows waits for the beat; alerts, orders and their rules never do.
 */
export class BeatView {
  /** When it may be shown next; never while there is nothing new. */
  dueMs = Number.POSITIVE_INFINITY;
  private _shownMs = Number.NEGATIVE_INFINITY;

  constructor(private readonly _show: () => void) {}

  /** Has it shown at the next beat, but not sooner than so long after the last time. */
  changed(afterMs = BEAT_MS): void {
    const dueMs = this._shownMs + afterMs;
    if (dueMs >= this.dueMs) return;
    this.dueMs = dueMs;
    waiting.add(this);
    plan();
  }

  /** At once, for what can't wait for the beat. */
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

/** Has a hook's external store redraw its views at the beat. */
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
  // By then the other views have heard of the same price.
  if (dueMs === now) queueMicrotask(beat);
  else timer = setTimeout(beat, dueMs - now);
}

function beat(): void {
  nextMs = Number.POSITIVE_INFINITY;
  if (waiting.size === 0) return;
  lastMs = steadyNow();
  for (const view of waiting) {
    // A timer can be early by a fraction.
    if (view.dueMs > lastMs + 1) continue;
    try {
      view.show();
    } catch (error) {
      console.error(error);
    }
  }
  if (waiting.size > 0) plan();
}

/** Before a press reaches its button, and long before a pointer does, the price on it is the newest. */
function touched(): void {
  touchedMs = steadyNow();
  if (waiting.size === 0) return;
  // Anew, whatever was planned: after a sleep of the computer its timer may be late.
  nextMs = Number.POSITIVE_INFINITY;
  plan();
}

for (const type of ["pointermove", "pointerdown", "wheel", "keydown", "focus"])
  window.addEventListener(type, touched, { capture: true, passive: true });
