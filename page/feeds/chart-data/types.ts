import type { RefObject } from "react";
import type { SymbolRoute } from "../../state/trade-route/symbol-route";
import type { Candle, SymbolBinding, TradeTarget } from "../../state/types";
import type { BitgetMarket } from "../market-types";
import type { BarNeeds } from "./bar-needs";

/** Where a chart panel's candles and prices come from, and where its orders go. */
export interface ChartSourceState {
  chartSource: SymbolRoute;
  /** The symbol's name at the source. An account may use another name than the terminal. */
  viewSymbol: string;
  /** The account whose prices the chart shows. Null if the prices don't come from an account. */
  brokerBinding: SymbolBinding | null;
  viewConnectionId: string | null;
  /** True if the chart's account was disconnected and may come back. Until then, the chart keeps the last prices. */
  isReconnecting: boolean;
  /** True if the chart uses the source that the user chose for this panel. */
  hasOverride: boolean;
  tradeHere: boolean;
  tradeTarget: TradeTarget | null;
  /** True if the source accepts orders for this symbol. */
  viewSourceTradeable: boolean;
  /**
   * True if no connected account has the symbol. The chart then stays empty, instead of showing another market's
   * prices.
   */
  marketFallbackBlocked: boolean;
}

export type ChartMarketResolution =
  | { status: "ready"; marketType: BitgetMarket; origin: "override" | "group" | "connection" | "default" }
  | { status: "unavailable" };

export interface ChartMarketState {
  resolution: ChartMarketResolution;
  /** Null unless `resolution` is "ready". */
  marketType: BitgetMarket | null;
  override: BitgetMarket | null;
  /** True if the connection leads to Bitget. */
  supported: boolean;
  /** Identifies the data that the panel shows. When the identity changes, answers to earlier requests are dropped. */
  identity: string;
  setOverride(market: BitgetMarket | null): void;
}

/** "gap": the bars were loaded again, but some are still missing, or the newest one is too old. */
export type RecoveryStatus = "loading" | "retrying" | "ready" | "gap";

/** "server": bars that the server has stored for an account on another computer. */
export type ChartDataSource = "broker" | "bitget" | "server";

export interface ChartDataMeta {
  symbol: string;
  timeframe: string;
  dataIdentity: string;
}

/** A range of the time axis, as bar indexes. The range may begin before the first bar or end after the last one. */
export interface LogicalRange {
  from: number;
  to: number;
}

/**
 * The functions of the chart that the loader of candles uses. Each function works on the panel's current chart. The
 * object may change with every render.
 */
export interface ChartCandleView {
  /**
   * Writes the bars into all series of the chart: the prices, the indicators that the toolbar switches on, and the
   * empty space after the last bar. Bars before the index `from` are unchanged since the last call, so only the end
   * needs writing. The same candles stay in view. Returns false or throws if the price series is missing or doesn't
   * accept the bars. Errors in other series are ignored.
   */
  setSeriesData(bars: readonly Candle[], from: number): boolean;
  clearSeries(): void;
  /** Sets the initial view for a new list of bars. */
  fitView(bars: readonly Candle[]): void;
  /** `listener` is called after each change of the visible range. Subscribe again when `chartVersion` changes. */
  onVisibleRangeChange(listener: (range: LogicalRange | null) => void): () => void;
}

export interface ChartCandlesOptions {
  symbol: string;
  timeframe: string;
  /** The id of the MetaTrader connection. Null unless the source is of the kind "broker". */
  brokerConnId: string | null;
  /** The account's own name for the symbol. */
  brokerSymbol: string | null;
  /** True if any account is connected, or if the chart's account is reconnecting. */
  hasBroker: boolean;
  brokerBinding: SymbolBinding | null;
  /** True if the source is an exchange. */
  cryptoBound: boolean;
  bitgetMarketType: BitgetMarket | null;
  cryptoSourceSupported: boolean;
  dataIdentity: string;
  marketFallbackBlocked: boolean;
  /** Increases whenever the panel creates its chart again. */
  chartVersion: number;

  view: ChartCandleView;
  /**
   * The bars that the panel shows. All parts of the panel read them from this ref. Loading bars replaces the array, and
   * live prices change the end of the array in place.
   */
  barsRef: RefObject<Candle[]>;
  dataMetaRef: RefObject<ChartDataMeta | null>;
  needs: BarNeeds;
  /** When the last live price from Bitget was applied, in ms, or 0 if there was none. */
  bitgetLastTickMsRef: RefObject<number>;
  /** True if the user has scaled the price axis. */
  userScaledRef: RefObject<boolean>;

  setHasRealCandles(has: boolean): void;
  /** Increases the counter that tells components that the bars have changed. */
  setBarsTick(raise: (tick: number) => number): void;
  setDataSource(source: ChartDataSource | null): void;
  /** Shows or hides the message that older bars are loading. */
  setLoadingOlder(loading: boolean): void;
  setRecoveryStatus(status: RecoveryStatus | null): void;
}
