import { type Poll, startPoll } from "../poll";
import { clearBarsCache } from "../prices/bars-cache";
import { type BridgeData, bridgeApi } from "../server/bridge-routes";
import { wallNow } from "../when";

export const BRIDGE_POLL_MS = 2000;
export const BRIDGE_POLL_MAX_MS = 15_000;

/** A new record at every change; its contents are shared by all views and never changed. */
export interface BridgeDataSnapshot {
  /** The last good answer, kept through later failures. */
  readonly data: BridgeData | null;
  /** ms of the last success, 0 for none. */
  readonly updatedAt: number;
  /** Failed polls since the last success. */
  readonly errorStreak: number;
}

/** While the prices in the answers are wanted, too, as those of accounts that only the server sees. */
const RELAYED_TICK_POLL_MS = 1000;

export type BridgeDataListener = (snapshot: BridgeDataSnapshot) => void;

const EMPTY: BridgeDataSnapshot = { data: null, updatedAt: 0, errorStreak: 0 };

const listeners = new Set<BridgeDataListener>();
let snapshot = EMPTY;
let enabled = false;
/** While somebody listens. */
let poll: Poll | null = null;
let isRelaying = false;

export const bridgeDataSnapshot = (): BridgeDataSnapshot => snapshot;

/** On while a user is signed in. Off empties what was read of him. */
export function setBridgeDataEnabled(on: boolean): void {
  if (on === enabled) return;
  enabled = on;
  switchPoll();
  if (on) return;
  clearBarsCache();
  publish(EMPTY);
}

/** Asks without waiting for the next poll's time, for after a command. */
export const refreshBridgeData = (): void => poll?.askNow();

/** Calls back after every poll, also a failed one, and at once when there is a successful answer already. */
export function subscribeBridgeData(listener: BridgeDataListener): () => void {
  listeners.add(listener);
  if (snapshot.updatedAt > 0) tell(listener);
  switchPoll();
  return () => {
    listeners.delete(listener);
    switchPoll();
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

/**
 * For the prices in the answers: each one from now on, since a repeated one would pass for news. They can't wait as long
 * as the rest, and a server that fails is asked on without growing pauses.
 */
export function relayBridgePrices(take: (data: BridgeData) => void): () => void {
  let isRepeated = true;
  isRelaying = true;
  refreshBridgeData();
  const leave = subscribeBridgeAnswers((data) => isRepeated || take(data));
  isRepeated = false;
  return () => {
    isRelaying = false;
    leave();
  };
}

function switchPoll(): void {
  const isNeeded = enabled && listeners.size > 0;
  if (isNeeded === (poll !== null)) return;
  poll?.end();
  poll = isNeeded
    ? startPoll({
        everyMs: () => (isRelaying ? RELAYED_TICK_POLL_MS : BRIDGE_POLL_MS),
        slowestMs: () => (isRelaying ? 0 : BRIDGE_POLL_MAX_MS),
        ask: bridgeApi.data,
        take: (data) => publish({ data, updatedAt: wallNow(), errorStreak: 0 }),
        failed: (_, errorStreak) => publish({ ...snapshot, errorStreak }),
      })
    : null;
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
