import { clearBarsCache } from "../prices/bars-cache";
import { type BridgeData, bridgeApi } from "../server/bridge-routes";

export const BRIDGE_POLL_MS = 2000;
export const BRIDGE_POLL_MAX_MS = 15_000;
const MAX_BACKOFF_EXPONENT = 4;

/** A new record at every change; its contents are shared by all views and never changed. */
export interface BridgeDataSnapshot {
  /** The last good answer, kept through later failures. */
  readonly data: BridgeData | null;
  /** ms of the last success, 0 for none. */
  readonly updatedAt: number;
  /** Failed polls since the last success. */
  readonly errorStreak: number;
}

export type BridgeDataListener = (snapshot: BridgeDataSnapshot) => void;

const EMPTY: BridgeDataSnapshot = { data: null, updatedAt: 0, errorStreak: 0 };

const listeners = new Set<BridgeDataListener>();
let snapshot = EMPTY;
let enabled = false;
/** Raised at every switch: an answer of an earlier one belongs to another session and is dropped. */
let generation = 0;
let inFlight = false;
let timer: ReturnType<typeof setTimeout> | undefined;
let watchesOnline = false;

export const bridgeDataSnapshot = (): BridgeDataSnapshot => snapshot;

/** On while a user is signed in. Off empties what was read of him. */
export function setBridgeDataEnabled(on: boolean): void {
  if (on === enabled) return;
  enabled = on;
  generation++;
  if (on) {
    pollAfresh();
  } else {
    cancelTimer();
    clearBarsCache();
    publish(EMPTY);
  }
}

/** Calls back after every poll, also a failed one, and at once when there is a successful answer already. */
export function subscribeBridgeData(listener: BridgeDataListener): () => void {
  listeners.add(listener);
  if (snapshot.updatedAt > 0) tell(listener);
  if (!watchesOnline) {
    watchesOnline = true;
    window.addEventListener("online", pollAfresh);
  }
  if (timer === undefined) void poll();
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) cancelTimer();
  };
}

/**
 * Calls back once for each good answer. The snapshot of a failed poll repeats the last one, which pushes of the bridge
 * or the user's own commands may have overtaken by then.
 */
export function subscribeBridgeAnswers(take: (data: BridgeData, snapshot: BridgeDataSnapshot) => void): () => void {
  let takenAt = 0;
  return subscribeBridgeData((news) => {
    if (!news.data || news.updatedAt === takenAt) return;
    takenAt = news.updatedAt;
    take(news.data, news);
  });
}

async function poll(): Promise<void> {
  if (inFlight || !enabled || listeners.size === 0) return;
  if (navigator.onLine === false) return scheduleNext();
  inFlight = true;
  const started = generation;
  let next: BridgeDataSnapshot;
  try {
    const data = await bridgeApi.data();
    next = { data, updatedAt: Date.now(), errorStreak: 0 };
  } catch {
    next = { ...snapshot, errorStreak: snapshot.errorStreak + 1 };
  }
  inFlight = false;
  if (started !== generation) return void poll();
  publish(next);
  scheduleNext();
}

function scheduleNext(): void {
  if (!enabled || timer !== undefined || listeners.size === 0) return;
  timer = setTimeout(() => {
    timer = undefined;
    void poll();
  }, waitAfter(snapshot.errorStreak));
}

const waitAfter = (errorStreak: number) =>
  Math.min(BRIDGE_POLL_MS * 2 ** Math.min(errorStreak, MAX_BACKOFF_EXPONENT), BRIDGE_POLL_MAX_MS);

function pollAfresh(): void {
  snapshot = { ...snapshot, errorStreak: 0 };
  cancelTimer();
  void poll();
}

function cancelTimer(): void {
  clearTimeout(timer);
  timer = undefined;
}

function publish(next: BridgeDataSnapshot): void {
  snapshot = next;
  for (const listener of [...listeners]) if (listeners.has(listener)) tell(listener);
}

function tell(listener: BridgeDataListener): void {
  try {
    listener(snapshot);
  } catch {
    // One broken view must not stop the others.
  }
}
