import { type Poll, startPoll } from "../poll";
import { clearBarsCache } from "../prices/bars-cache";
import { type BridgeData, bridgeApi } from "../server/bridge-routes";
import { wallNow } from "../when";

export const BRIDGE_POLL_MS = 2000;
export const BRIDGE_POLL_MAX_MS = 15_000;

/** Each change creates a new object. Don't change its contents, because all components share them. */
export interface BridgeDataSnapshot {
  /** The last successful answer. It is kept while later polls fail. */
  readonly data: BridgeData | null;
  /** The time of the last successful answer in ms, or 0 if there was none. */
  readonly updatedAt: number;
  /** The number of failed polls since the last successful one. */
  readonly errorStreak: number;
}

/** The pause between polls while an account's prices come only from the server. These polls also load its prices. */
const RELAYED_TICK_POLL_MS = 1000;

export type BridgeDataListener = (snapshot: BridgeDataSnapshot) => void;

const EMPTY: BridgeDataSnapshot = { data: null, updatedAt: 0, errorStreak: 0 };

const listeners = new Set<BridgeDataListener>();
let snapshot = EMPTY;
let enabled = false;
/** Exists only while a user is signed in and there are listeners. */
let poll: Poll | null = null;
let isRelaying = false;

export const bridgeDataSnapshot = (): BridgeDataSnapshot => snapshot;

/** Call with true after a sign-in, and with false after a sign-out. False also deletes the former user's data. */
export function setBridgeDataEnabled(on: boolean): void {
  if (on === enabled) return;
  enabled = on;
  switchPoll();
  if (on) return;
  clearBarsCache();
  publish(EMPTY);
}

/** Polls immediately, for example to see the result of a command. */
export const refreshBridgeData = (): void => poll?.askNow();

/** Calls `listener` after every poll, even a failed one, and immediately if there is already an answer. */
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
 * Calls `take` once for each successful answer. Use this instead of `subscribeBridgeData` if you merge the answers with
 * newer data, such as pushes or the result of a command. After a failed poll, `subscribeBridgeData` passes the previous
 * answer again, which would overwrite the newer data.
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
 * Polls the server every second, even after failures, until the returned function is called. Calls `take` with each new
 * answer, so that it can read the prices in the answer. Skips the last answer from before this call, because its prices
 * are old.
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
    // Ignore the error, so that the other listeners are still called.
  }
}
