import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { steadyNow, worldTime } from "../../state/when";
import { CANDLE_RETRY_MS, type CandleFetchResult } from "../rest/bitget-strict-candles";
import { hasCandleGap, recoveryFetchCount, withoutLostPast } from "./candle-gaps";
import { firstChangedBar, mergeRecoveredCandles } from "./candle-merge";
import type { RecoveryStatus } from "./types";

/** So long after a bucket opened, the exchange may not have a candle for it yet. */
export const NEW_BUCKET_GRACE_MS = 30_000;
const PERIOD_MS = 15_000;
const MIN_SPACING_MS = 3000;
const MAX_BACK_OFF_MS = 60_000;
const MAX_TIMER_MS = 2_147_483_647;

export interface CandleRecoveryOptions {
  timeframe: string;
  getBars(): readonly Candle[];
  /** When the last live price was applied, in ms; 0 for never. */
  getLastTickMs(): number;
  fetch(count: number, signal: AbortSignal): Promise<CandleFetchResult>;
  /** Shows the bars; throws when the chart did not take them. `first` until it has taken some. */
  apply(bars: Candle[], first: boolean): void;
  status(status: RecoveryStatus): void;
}

export interface CandleRecovery {
  start(): void;
  /** Asks for a run soon: never sooner than the spacing or a running back-off allows. */
  request(): void;
  dispose(): void;
}

/** Failures in a row -> the pause before the next try. */
export const backOffMs = (failures: number): number =>
  Math.min(MAX_BACK_OFF_MS, CANDLE_RETRY_MS * 2 ** Math.min(failures - 1, 4));

/** Fetches the exchange's candles again and again and mends with them what live prices missed. */
export function createCandleRecovery(options: CandleRecoveryOptions): CandleRecovery {
  const { timeframe, getBars, getLastTickMs, fetch, apply, status } = options;
  const ending = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let running = false;
  let requested = false;
  let first = true;
  let failures = 0;
  /** A moment of `steadyNow`: a clock that is set back must not put off the repair. */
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
