import { fetchHistoryPage, joinOlderPage } from "../../state/prices/bar-history";
import { mergeBarsByTime } from "../../state/prices/candles";
import { steadyNow } from "../../state/steady-clock";
import type { Candle } from "../../state/types";
import type { BitgetMarket } from "../market-types";
import { fetchBitgetCandlesStrict } from "../rest/bitget-strict-candles";
import { MAX_CHART_BARS } from "./candle-merge";
import { ownBars, type PanelAccess, rememberBars, showBars } from "./chart-bars";
import type { LogicalRange } from "./types";

const OLDER_BROKER_PAGE_BARS = 1000;
const OLDER_HISTORY_TRIGGER_BARS = 10;
const OLDER_BITGET_PAGE_BARS = 200;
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
  exhausted: boolean;
  loading: boolean;
  /** No page is asked for before this moment of `steadyNow`. */
  notBefore: number;
}

export const newChartHistory = (): ChartHistory => ({
  source: null,
  cursor: null,
  exhausted: false,
  loading: false,
  notBefore: 0,
});

export function needsOlderHistory(
  range: LogicalRange | null,
  loading: boolean,
  exhausted: boolean,
  threshold = OLDER_HISTORY_TRIGGER_BARS,
): boolean {
  return range !== null && !loading && !exhausted && range.from < threshold;
}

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

/** More are loaded only for a user who scrolls there: a week of minutes isn't worth the requests. */
const MOST_WITHOUT_USER = 5000;

export interface OlderHistory {
  /** Asks for a page for what is drawn at the newest bars. */
  load(): void;
  end(): void;
}

/** Loads older bars whenever the user comes near the left end. */
export function followOlderHistory(panel: PanelAccess, history: ChartHistory): OlderHistory {
  const ending = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let shown: LogicalRange | null = null;

  const look = () => {
    clearTimeout(timer);
    const wait = Math.max(SETTLE_MS, history.notBefore - steadyNow());
    if (needsOlderHistory(shown, history.loading, history.exhausted)) timer = setTimeout(loadPage, wait);
  };
  const unsubscribe = panel.options().view.onVisibleRangeChange((range) => {
    shown = range;
    look();
  });

  const setLoading = (loading: boolean) => {
    history.loading = loading;
    panel.options().setLoadingOlder(loading);
  };
  const reachStart = () => {
    history.exhausted = true;
    panel.options().setHistoryStart(true);
  };

  async function loadPage(): Promise<void> {
    const { barsRef } = panel.options();
    const { source, exhausted, loading, notBefore } = history;
    const oldest = barsRef.current[0];
    if (!panel.isCurrent() || !source || exhausted || loading || steadyNow() < notBefore || !oldest) return;
    if (barsRef.current.length >= MAX_CHART_BARS) return reachStart();
    setLoading(true);
    const page = await (source.kind === "broker"
      ? brokerPage(panel, history, source)
      : bitgetPage(panel, history, source.marketType, oldest.time * 1000, ending.signal));
    // A source of its own means a load of its own, which has reset the mark.
    if (ending.signal.aborted || !panel.isCurrent() || history.source !== source) return;
    // The list may have lost its past meanwhile: then this page doesn't join on to it.
    if (barsRef.current[0]?.time === oldest.time) takePage(page, source);
    setLoading(false);
    // Who waits at the left end need not move for the next try.
    if (history.notBefore > steadyNow()) look();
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
    if (!showBars(panel, merged)) return;
    if (source.kind === "broker") {
      if (history.cursor) history.cursor.consumed += received;
      rememberBars(source.connectionId, source.symbol, timeframe, merged);
    }
    if (isStart || isCut || merged.length >= MAX_CHART_BARS) reachStart();
  }

  return {
    load() {
      if (panel.options().barsRef.current.length >= MOST_WITHOUT_USER) return;
      clearTimeout(timer);
      timer = setTimeout(loadPage, SETTLE_MS);
    },
    end() {
      ending.abort();
      clearTimeout(timer);
      unsubscribe();
      if (history.loading) setLoading(false);
    },
  };
}

async function brokerPage(
  panel: PanelAccess,
  history: ChartHistory,
  { connectionId, symbol }: Extract<HistorySource, { kind: "broker" }>,
): Promise<OlderPage> {
  const { cursor } = history;
  if (!cursor) return { bars: [], failed: true, isStart: false };
  const { barsRef, timeframe } = panel.options();
  const position = olderPageOffset(cursor, barsRef.current);
  const { bars, received, since, error, requested } = await fetchHistoryPage(
    connectionId,
    symbol,
    timeframe,
    position,
    OLDER_BROKER_PAGE_BARS,
  );
  if (error !== null) return { bars: [], failed: true, isStart: false };
  return { bars, received, since, failed: false, isStart: received < requested };
}

async function bitgetPage(
  panel: PanelAccess,
  history: ChartHistory,
  marketType: BitgetMarket,
  beforeMs: number,
  signal: AbortSignal,
): Promise<OlderPage> {
  const { symbol, timeframe } = panel.options();
  const answer = await fetchBitgetCandlesStrict(
    symbol,
    timeframe,
    marketType,
    OLDER_BITGET_PAGE_BARS,
    signal,
    true,
    beforeMs,
  );
  if (answer.status === "ok") return { bars: answer.candles, failed: false, isStart: answer.exhausted };
  if (answer.status === "error") history.notBefore = steadyNow() + answer.retryAfterMs;
  return { bars: [], failed: true, isStart: false };
}
