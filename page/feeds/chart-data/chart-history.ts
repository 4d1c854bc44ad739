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
/** Of the exchange's recent candles, and of its archive. */
const [RECENT_PAGE_BARS, ARCHIVE_PAGE_BARS] = [1000, 200];
const SETTLE_MS = 120;

type HistorySource =
  | { kind: "broker"; connectionId: string; symbol: string }
  | { kind: "market"; source: "bitget"; marketType: BitgetMarket };

/** How far a bridge's history was read; it is paged by position from the newest bar. */
export interface HistoryCursor {
  /** Bars delivered so far, also those that were cut away. */
  consumed: number;
  /** The newest bar delivered; newer ones came live and push every position on. */
  newestTime: number;
}

/** How a load's data go on into the past. Lives as long as the load. */
export interface ChartHistory {
  source: HistorySource | null;
  cursor: HistoryCursor | null;
  loading: boolean;
  /** The exchange's recent candles are used up. */
  isInArchive: boolean;
  /** No page is asked for before this moment of `steadyNow`. */
  notBefore: number;
}

export const newChartHistory = (): ChartHistory => ({
  source: null,
  cursor: null,
  loading: false,
  isInArchive: false,
  notBefore: 0,
});

/** The bridge's position of the first bar that was not read yet. */
export function olderPageOffset(cursor: HistoryCursor, bars: readonly Candle[]): number {
  let live = 0;
  while ((bars.at(-1 - live)?.time ?? 0) > cursor.newestTime) live++;
  return cursor.consumed + live;
}

interface OlderPage {
  bars: Candle[];
  /** Of an account, see `HistoryPage`. */
  received?: number;
  since?: number;
  failed: boolean;
  /** Nothing lies before these bars. */
  isStart: boolean;
}

/** A terminal that still fetches a symbol's history sends what it has: where it seems to begin, it is asked once more. */
const DOUBT_MS = 10_000;

/** All charts together ask an exchange no more often for what nobody has scrolled to. */
const UNASKED_EVERY_MS = 1000;
let nextUnaskedAt = 0;

/** Loads older bars for a user who comes near the left end, and for what is drawn at the newest bar. */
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
    // The bars of a minute ago stand there before the account has answered.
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
    // A source of its own means a load of its own, which has reset the mark.
    if (ending.signal.aborted || !panel.isCurrent() || history.source !== source) return;
    failures = page.failed ? failures + 1 : 0;
    // The list may have lost its past meanwhile: then this page doesn't join on to it.
    if (barsRef.current[0]?.time === oldest.time) takePage(page, source);
    setLoading(false);
    const first = barsRef.current[0]?.time;
    if (needs.exhausted && source.kind === "broker" && first !== doubted) {
      doubted = first;
      doubting = setTimeout(loadPage, DOUBT_MS);
    }
    // Who waits need not move, or be drawn again, for the next try.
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
    // The same candles stay in view, which have others before them now.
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
  // After a long sleep the list is another one.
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
  // The archive has what the other one lacks or can't tell.
  history.isInArchive ||= candles.length === 0;
  if (status === "ok" && !isInArchive && history.isInArchive)
    return bitgetPage(panel, history, marketType, beforeMs, signal);
  return { bars: candles, failed: status !== "ok", isStart: exhausted };
}
