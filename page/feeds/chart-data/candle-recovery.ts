import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { steadyNow, worldTime } from "../../state/when";
import { CANDLE_RETRY_MS, type CandleFetchResult } from "../rest/bitget-strict-candles";
import { hasCandleGap, recoveryFetchCount, withoutLostPast } from "./candle-gaps";
import { firstChangedBar, mergeRecoveredCandles } from "./candle-merge";
import type { RecoveryStatus } from "./types";

/** A new candle counts as missing only this long after its start, because the exchange may send the candle late. */
export const NEW_BUCKET_GRACE_MS = 30_000;
const PERIOD_MS = 15_000;
const MIN_SPACING_MS = 3000;
const MAX_BACK_OFF_MS = 60_000;
const MAX_TIMER_MS = 2_147_483_647;

export interface CandleRecoveryOptions {
  timeframe: string;
  getBars(): readonly Candle[];
  /** Returns the time at which the chart last got a live price, in ms, or 0 if it hasn't got one yet. */
  getLastTickMs(): number;
  fetch(count: number, signal: AbortSignal): Promise<CandleFetchResult>;
  /** Shows the bars, or throws if the chart isn't ready. `first` is true until the chart has accepted bars. */
  apply(bars: Candle[], first: boolean): void;
  status(status: RecoveryStatus): void;
}

export interface CandleRecovery {
  start(): void;
  /** Loads the newest candles now, or after the pause that must follow the last request. */
  request(): void;
  dispose(): void;
}

/** Returns how long to pause after this many failures in a row. */
export const backOffMs = (failures: number): number =>
  Math.min(MAX_BACK_OFF_MS, CANDLE_RETRY_MS * 2 ** Math.min(failures - 1, 4));

/** Loads the exchange's newest candles every 15 s, to correct the bars for which live prices were missed. */
export function createCandleRecovery(options: CandleRecoveryOptions): CandleRecovery {
  const { timeframe, getBars, getLastTickMs, fetch, apply, status } = options;
  const ending = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let running = false;
  let requested = false;
  let first = true;
  let failures = 0;
  /** The earliest time of the next request. By `steadyNow`, so that setting the clock back can't delay the request. */
  let notBefore = 0;

  const runAt = (time: number) => {
    clearTimeout(timer);
    timer = setTimeout(run, Math.min(MAX_TIMER_MS, Math.max(0, time - steadyNow())));
  };
  const retryIn = (ms: number) => {
    status("retrying");
    notBefore = steadyNow() + ms;
    runAt(notBefore);
  };

  async function run(): Promise<void> {
    if (ending.signal.aborted || running) return;
    const started = steadyNow();
    if (started < notBefore) return runAt(notBefore);
    clearTimeout(timer);
    timer = undefined;
    running = true;
    requested = false;
    const lastTick = getLastTickMs();
    const result = await fetch(recoveryFetchCount(getBars(), timeframe, worldTime()), ending.signal).catch(() => null);
    running = false;
    if (ending.signal.aborted || result?.status === "aborted") return;
    const newest = result?.candles.at(-1);
    if (result?.status !== "ok" || !newest) {
      const asked = result?.status === "error" ? result.retryAfterMs : CANDLE_RETRY_MS;
      return retryIn(Math.max(asked, backOffMs(++failures)));
    }
    failures = 0;
    const now = worldTime();
    const bars = getBars();
    const keepsClose = getLastTickMs() > lastTick;
    const joined = mergeRecoveredCandles(bars, result.candles, timeframe, now, keepsClose);
    const merged = withoutLostPast(joined, result.candles[0] ?? newest, timeframe);
    if (first || firstChangedBar(bars, merged) < merged.length) {
      try {
        apply(merged, first);
      } catch {
        return retryIn(CANDLE_RETRY_MS);
      }
    }
    first = false;
    status(hasCandleGap(merged, timeframe) || !isCurrent(newest, timeframe, now) ? "gap" : "ready");
    notBefore = started + MIN_SPACING_MS;
    runAt(requested ? notBefore : steadyNow() + PERIOD_MS);
  }

  return {
    start() {
      if (ending.signal.aborted || running || timer !== undefined) return;
      status("loading");
      void run();
    },
    request() {
      if (running) requested = true;
      else if (!ending.signal.aborted) runAt(notBefore);
    },
    dispose() {
      ending.abort();
      clearTimeout(timer);
    },
  };
}

function isCurrent({ time }: Candle, timeframe: string, nowMs: number): boolean {
  const running = barBucket(timeframe, nowMs)?.time;
  if (running === undefined) return false;
  if (time === running) return true;
  const isFresh = nowMs - running * 1000 < NEW_BUCKET_GRACE_MS;
  return isFresh && barBucket(timeframe, time * 1000)?.nextTime === running;
}
