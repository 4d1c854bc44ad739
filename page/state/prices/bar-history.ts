import { askFitting } from "../ask-fitting";
import { errorText } from "../error-text";
import type { Candle } from "../types";
import { candlesFromArrays, cutAtLastGap, isPlausibleGap, sortUniqueBars } from "./candles";

export const HISTORY_MAX_COUNT = 5000;
export const HISTORY_MIN_COUNT = 250;
export const HISTORY_MAX_TOTAL = 100_000;

export interface HistoryPage {
  bars: Candle[];
  /** The number of bars that were sent, including invalid ones. The next page starts after this many bars. */
  received: number;
  /** From this time on (in seconds), `bars` has no gaps. A bar with invalid prices doesn't count as a gap. */
  since: number;
  /** "no_bridge", "history_failed" or the bridge program's own message. */
  error: string | null;
  /**
   * The number of bars in the last request. If an answer is too large, the request is repeated with fewer bars, so this
   * can be smaller than the `count` that the caller asked for.
   */
  requested: number;
}

const NOTHING = { bars: [], received: 0, since: 0 };

/** Loads a page of bars. `fromPos` counts back from the newest bar (0). If the answer is too large, loads fewer. */
export async function fetchHistoryPage(
  connectionId: string,
  symbol: string,
  timeframe: string,
  fromPos: number,
  count: number,
): Promise<HistoryPage> {
  const bridge = window.terminal?.bridge;
  if (!bridge?.history) return { ...NOTHING, error: "no_bridge", requested: count };
  let requested = count;
  const ask = async (fitting: number): Promise<HistoryPage> => {
    requested = fitting;
    const place = { connection_id: connectionId, symbol, timeframe, from_pos: Math.max(0, fromPos) };
    const answer = await bridge.history({ ...place, count: fitting });
    if (answer.ok !== true) throw new Error(answer.error || "history_failed");
    const rows = (answer.result as { bars?: number[][] | null }).bars ?? [];
    const times = rows.flatMap((row) => (Number.isFinite(row?.[0]) ? { time: row[0] as number } : []));
    const since = cutAtLastGap(times, timeframe)[0]?.time ?? 0;
    return { bars: candlesFromArrays(rows), received: rows.length, since, error: null, requested };
  };
  return askFitting(ask, clampCount(count), HISTORY_MIN_COUNT).catch((error: unknown) => ({
    ...NOTHING,
    error: errorText(error),
    requested,
  }));
}

/**
 * Puts an older page of the history in front of `bars`. If there is a gap, leaves out all bars of the page that are
 * older than the gap. `isCut` is true if bars were left out.
 */
export function joinOlderPage(
  bars: readonly Candle[],
  page: Pick<HistoryPage, "bars" | "since">,
  timeframe: string,
): { bars: Candle[]; isCut: boolean } {
  const first = bars[0]?.time ?? Number.POSITIVE_INFINITY;
  const all = sortUniqueBars(page.bars.filter(({ time }) => time < first));
  const newest = all.at(-1);
  const isApart = newest !== undefined && bars.length > 0 && !isPlausibleGap(newest.time, first, timeframe);
  const older = isApart ? [] : all.filter(({ time }) => time >= page.since);
  return { bars: [...older, ...bars], isCut: older.length < all.length };
}

export interface HistoryProgress {
  /** The first page is 1. */
  page: number;
  done: boolean;
  /** The number of bars received so far, including duplicates and bars that were left out. */
  rawTotal: number;
}

export interface PagedHistoryOptions {
  firstPage?: number;
  pageSize?: number;
  maxTotal?: number;
}

/** Loads the history in pages, newest bars first. The first page is small, so that a chart appears quickly. */
export async function loadHistoryPaged(
  connectionId: string,
  symbol: string,
  timeframe: string,
  onProgress: (bars: Candle[], progress: HistoryProgress) => void,
  cancelled: () => boolean = () => false,
  options: PagedHistoryOptions = {},
): Promise<Candle[]> {
  if (!window.terminal?.bridge) return [];
  const firstPage = clampCount(options.firstPage ?? 500);
  const pageSize = clampCount(options.pageSize ?? HISTORY_MAX_COUNT);
  const maxTotal = Math.max(firstPage, Math.min(options.maxTotal ?? HISTORY_MAX_TOTAL, HISTORY_MAX_TOTAL));
  let collected: Candle[] = [];
  let rawTotal = 0;
  try {
    for (let page = 1; collected.length < maxTotal && !cancelled(); page++) {
      const wanted = Math.min(page === 1 ? firstPage : pageSize, maxTotal - collected.length);
      const older = await fetchHistoryPage(connectionId, symbol, timeframe, rawTotal, wanted);
      const { received, requested } = older;
      if (cancelled() || received === 0) break;
      const short = received < requested;
      rawTotal += received;
      const { bars, isCut } = joinOlderPage(collected, older, timeframe);
      collected = bars;
      const done = short || isCut || collected.length >= maxTotal;
      onProgress([...collected], { page, done, rawTotal });
      if (done) break;
    }
  } catch {
    // Return the bars that have arrived before the error.
  }
  return collected;
}

const clampCount = (count: number) => Math.min(HISTORY_MAX_COUNT, Math.max(1, count));
