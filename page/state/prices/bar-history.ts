import { askFitting } from "../ask-fitting";
import { errorText } from "../error-text";
import type { Candle } from "../types";
import { candlesFromArrays, cutAtLastGap, isPlausibleGap, sortUniqueBars } from "./candles";

export const HISTORY_MAX_COUNT = 5000;
export const HISTORY_MIN_COUNT = 250;
export const HISTORY_MAX_TOTAL = 100_000;

export interface HistoryPage {
  bars: Candle[];
  /** Positions are counted by these: unsound bars among them are left out. */
  received: number;
  /** From this time on they hang together. An unsound bar makes no gap: the account was there. */
  since: number;
  /** "no_bridge", "history_failed" or the bridge's own text. */
  error: string | null;
  /** The count that was asked for in the end. */
  requested: number;
}

const NOTHING = { bars: [], received: 0, since: 0 };

/** One page of bars, counted back from the newest (position 0). A request too large for the bridge is halved. */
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

/** Older bars in front of those that are there, as far as they hang together; `isCut` when some don't. */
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
  /** From 1. */
  page: number;
  done: boolean;
  /** Bars received so far, before repeated and cut ones were dropped. */
  rawTotal: number;
}

export interface PagedHistoryOptions {
  firstPage?: number;
  pageSize?: number;
  maxTotal?: number;
}

/** Reads back from the newest bar, page after page; the first, small one shows something at once. */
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
    // What has come so far is shown.
  }
  return collected;
}

const clampCount = (count: number) => Math.min(HISTORY_MAX_COUNT, Math.max(1, count));
