import { fetchHistoryPage, joinOlderPage } from "../../state/prices/bar-history";
import { mergeBarsByTime } from "../../state/prices/candles";
import type { Candle } from "../../state/types";
import { steadyNow } from "../../state/when";
import type { BitgetMarket } from "../market-types";
import { fetchBitgetCandlesStrict } from "../rest/bitget-strict-candles";
import { MAX_CHART_BARS } from "./candle-merge";
import { backOffMs } from "./candle-recovery";
import { ownBars, type PanelAccess, rememberBars, showBars } from "./chart-bars";

const OLDER_BROKER_PAGE_BARS = 1000;
const OLDER_HISTORY_TRIGGER_BARS = 10;
/** The most candles that the exchange returns per request: first for recent candles, then for its archive. */
const [RECENT_PAGE_BARS, ARCHIVE_PAGE_BARS] = [1000, 200];
const SETTLE_MS = 120;

type HistorySource =
  | { kind: "broker"; connectionId: string; symbol: string }
  | { kind: "market"; source: "bitget"; marketType: BitgetMarket };

/** How many of an account's bars have been read. The bridge program numbers them from the newest (0) to the oldest. */
export interface HistoryCursor {
  /** How many bars the bridge has sent, including invalid ones that the chart doesn't show. */
  consumed: number;
  /**
   * The time of the newest bar that `consumed` includes. The chart may have received newer bars since. Add their number
   * to `consumed` when you request older bars, because the bridge counts from its newest bar.
   */
  newestTime: number;
}

/**
 * How far the chart's older bars have been loaded, and from where. When the chart changes its symbol, timeframe or
 * account, it starts again with a new record.
 */
export interface ChartHistory {
  source: HistorySource | null;
  cursor: HistoryCursor | null;
  loading: boolean;
  /**
   * True if older candles must be requested from the exchange's archive, because the normal request returns no more.
   */
  isInArchive: boolean;
  /** The earliest time for the next request, by `steadyNow`. */
  notBefore: number;
}

export const newChartHistory = (): ChartHistory => ({
  source: null,
  cursor: null,
  loading: false,
  isInArchive: false,
  notBefore: 0,
});

/**
 * Returns the offset of the next older bar to request from the bridge program. The bridge counts back from its newest
 * bar, so bars that live prices have added count, too.
 */
export function olderPageOffset(cursor: HistoryCursor, bars: readonly Candle[]): number {
  let live = 0;
  while ((bars.at(-1 - live)?.time ?? 0) > cursor.newestTime) live++;
  return cursor.consumed + live;
}

interface OlderPage {
  bars: Candle[];
  /** The number of bars that the bridge has sent, including invalid ones. Not set for an exchange. */
  received?: number;
  /** The loaded bars have no gap after this time (in seconds). Not set for an exchange. */
  since?: number;
  failed: boolean;
  /** True if there are no older bars than these. */
  isStart: boolean;
}

/**
 * While a MetaTrader terminal is still loading a symbol's history, it sends only the bars that it already has. So when
 * the history seems to end, request the last page once more after this time.
 */
const DOUBT_MS = 10_000;

/**
 * The shortest time between two requests to an exchange for older bars, counted over all charts. Requests after
 * scrolling aren't delayed.
 */
const UNASKED_EVERY_MS = 1000;
let nextUnaskedAt = 0;

/** Loads older bars when the user scrolls near the left end of the chart, and when an indicator needs more bars. */
export function followOlderHistory(panel: PanelAccess, history: ChartHistory): () => void {
  const { needs } = panel.options();
  const ending = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isAtStart = false;
  let failures = 0;
  let doubting: ReturnType<typeof setTimeout> | undefined;
  let doubted: number | undefined;

  const look = (afterMs = SETTLE_MS) => {
    clearTimeout(timer);
    if (history.loading || needs.exhausted || !(isAtStart || needs.wanted > 0)) return;
    const unaskedAt = isAtStart || history.source?.kind !== "market" ? 0 : nextUnaskedAt;
    timer = setTimeout(loadPage, Math.max(afterMs, history.notBefore - steadyNow(), unaskedAt - steadyNow()));
  };
  const unsubscribe = panel.options().view.onVisibleRangeChange((range) => {
    isAtStart = range !== null && range.from < OLDER_HISTORY_TRIGGER_BARS;
    look();
  });
  needs.onNeed = look;

  const setLoading = (loading: boolean) => {
    history.loading = loading;
    panel.options().setLoadingOlder(loading && isAtStart);
  };
  const reachStart = () => {
    const { barsRef, setBarsTick } = panel.options();
    needs.historyStart = barsRef.current[0]?.time ?? needs.historyStart;
    setBarsTick((tick) => tick + 1);
  };

  async function loadPage(): Promise<void> {
    const { barsRef } = panel.options();
    const { source } = history;
    const oldest = barsRef.current[0];
    if (!panel.isCurrent() || !oldest) return;
    // While the chart shows only cached bars, wait until the account has answered.
    if (!source) return look(1000);
    if (barsRef.current.length >= MAX_CHART_BARS) return reachStart();
    if (!isAtStart && source.kind === "market") {
      if (steadyNow() < nextUnaskedAt) return look();
      nextUnaskedAt = steadyNow() + UNASKED_EVERY_MS;
    }
    setLoading(true);
    const page = await (source.kind === "broker"
      ? brokerPage(panel, history, source)
      : bitgetPage(panel, history, source.marketType, oldest.time * 1000, ending.signal));
    // Drop the bars if the chart or its source has changed in the meantime. In this case, `loading` is already reset.
    if (ending.signal.aborted || !panel.isCurrent() || history.source !== source) return;
    failures = page.failed ? failures + 1 : 0;
    // If the chart's oldest bar has changed in the meantime, the loaded bars no longer join it, so drop them.
    if (barsRef.current[0]?.time === oldest.time) takePage(page, source);
    setLoading(false);
    const first = barsRef.current[0]?.time;
    if (needs.exhausted && source.kind === "broker" && first !== doubted) {
      doubted = first;
      doubting = setTimeout(loadPage, DOUBT_MS);
    }
    // Check whether more bars are needed. Unless the user scrolls or adds an indicator, nothing else starts a request.
    look(page.failed ? backOffMs(failures) : undefined);
  }

  function takePage(
    { bars: fetched, received = 0, since = 0, failed, isStart }: OlderPage,
    source: HistorySource,
  ): void {
    const { barsRef, timeframe } = panel.options();
    const bars = barsRef.current;
    const older = ownBars(fetched.filter(({ time }) => time < (bars[0]?.time ?? 0)));
    const { bars: joined, isCut } =
      source.kind === "broker"
        ? joinOlderPage(bars, { bars: older, since }, timeframe)
        : { bars: mergeBarsByTime(bars, older), isCut: false };
    const merged = joined.slice(-MAX_CHART_BARS);
    if (merged.length <= bars.length) {
      if (!failed) reachStart();
      return;
    }
    // Older bars are added on the left, so the visible candles are no longer near the left end of the chart.
    isAtStart = false;
    needs.historyStart = Number.NEGATIVE_INFINITY;
    if (!showBars(panel, merged)) return;
    if (source.kind === "broker") {
      if (history.cursor) history.cursor.consumed += received;
      rememberBars(source.connectionId, source.symbol, timeframe, merged);
    }
    if (isStart || isCut || merged.length >= MAX_CHART_BARS) reachStart();
  }

  look();
  return () => {
    ending.abort();
    clearTimeout(timer);
    clearTimeout(doubting);
    unsubscribe();
    needs.onNeed = null;
    if (history.loading) setLoading(false);
  };
}

async function brokerPage(
  panel: PanelAccess,
  history: ChartHistory,
  { connectionId, symbol }: Extract<HistorySource, { kind: "broker" }>,
): Promise<OlderPage> {
  if (!history.cursor) return { bars: [], failed: true, isStart: false };
  const { barsRef, timeframe } = panel.options();
  const bars = barsRef.current;
  const [first, newest] = [bars[0]?.time ?? 0, bars.at(-1)?.time ?? 0];
  // `history.cursor` counts the bars that were loaded so far, so that the next request can ask for older ones. After
  // the computer has slept, all bars in the chart may be newer than the counted ones. If so, count the chart's bars
  // instead.
  if (first > history.cursor.newestTime) history.cursor = { consumed: bars.length, newestTime: newest };
  const position = olderPageOffset(history.cursor, bars);
  const page = await fetchHistoryPage(
    connectionId,
    symbol,
    timeframe,
    position,
    Math.max(OLDER_BROKER_PAGE_BARS, panel.options().needs.wanted),
  );
  if (page.error !== null) return { bars: [], failed: true, isStart: false };
  return { ...page, failed: false, isStart: page.received < page.requested };
}

async function bitgetPage(
  panel: PanelAccess,
  history: ChartHistory,
  marketType: BitgetMarket,
  beforeMs: number,
  signal: AbortSignal,
): Promise<OlderPage> {
  const { symbol, timeframe } = panel.options();
  const { isInArchive } = history;
  const count = isInArchive ? ARCHIVE_PAGE_BARS : RECENT_PAGE_BARS;
  const answer = await fetchBitgetCandlesStrict(symbol, timeframe, marketType, count, signal, isInArchive, beforeMs);
  const { status, candles, exhausted, retryAfterMs } = answer;
  if (status === "error") history.notBefore = steadyNow() + retryAfterMs;
  // If the normal request fails or returns no candles, request older candles from the exchange's archive from now on.
  history.isInArchive ||= candles.length === 0;
  if (status === "ok" && !isInArchive && history.isInArchive)
    return bitgetPage(panel, history, marketType, beforeMs, signal);
  return { bars: candles, failed: status !== "ok", isStart: exhausted };
}
