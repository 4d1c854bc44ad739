import type { RefObject } from "react";
import type { SymbolRoute } from "../../state/trade-route/symbol-route";
import type { Candle, SymbolBinding, TradeTarget } from "../../state/types";
import type { BitgetMarket } from "../market-types";
import type { BarNeeds } from "./bar-needs";

/** Where a chart panel's candles and prices come from, and where its orders go. */
export interface ChartSourceState {
  chartSource: SymbolRoute;
  /** The name to ask the source for: an account may call the symbol otherwise. */
  viewSymbol: string;
  /** Null for "market". */
  brokerBinding: SymbolBinding | null;
  viewConnectionId: string | null;
  /** The account shown has gone and is expected back: its last prices stay meanwhile. */
  isReconnecting: boolean;
  /** The panel's own choice of a source is in force. */
  hasOverride: boolean;
  tradeHere: boolean;
  tradeTarget: TradeTarget | null;
  /** The source could take orders for this symbol. */
  viewSourceTradeable: boolean;
  /** Nobody connected lists the symbol: the chart stays empty rather than show prices of another market. */
  marketFallbackBlocked: boolean;
}

export type ChartMarketResolution =
  | { status: "ready"; marketType: BitgetMarket; origin: "override" | "group" | "connection" | "default" }
  | { status: "unavailable" };

export interface ChartMarketState {
  resolution: ChartMarketResolution;
  /** The resolved market when ready. */
  marketType: BitgetMarket | null;
  override: BitgetMarket | null;
  /** The connection is a Bitget one. */
  supported: boolean;
  /** Names the data that the panel shows: what was asked for under another one is dropped. */
  identity: string;
  setOverride(market: BitgetMarket | null): void;
}

/** "gap": the bars were renewed and still have a hole or lag behind. */
export type RecoveryStatus = "loading" | "retrying" | "ready" | "gap";

/** "server": the bars that it keeps of an account whose bridge runs elsewhere. */
export type ChartDataSource = "broker" | "bitget" | "server";

export interface ChartDataMeta {
  symbol: string;
  timeframe: string;
  dataIdentity: string;
}

/** Positions on the time scale, counted in bars; may lie outside the data. */
export interface LogicalRange {
  from: number;
  to: number;
}

/**
 * What the loader needs of the chart; the chart kit stays behind it. Each call works on the chart that stands at that
 * time. The object may be a new one at each render.
 */
export interface ChartCandleView {
  /**
   * Writes the bars into every series of the panel: prices, quick indicators, and the empty slots behind the last bar.
   * The bars before index `from` are those written last, so with `from` near the end only the tail needs writing.
   * The same candles stay in view. Answers false or throws when there is no price series or it refused; failures of the
   * other series don't count.
   */
  setSeriesData(bars: readonly Candle[], from: number): boolean;
  /** Empties all of these series. */
  clearSeries(): void;
  /** The first look at a new list of bars. */
  fitView(bars: readonly Candle[]): void;
  /** Hears each change of the visible range; subscribed anew whenever `chartVersion` changes. */
  onVisibleRangeChange(listener: (range: LogicalRange | null) => void): () => void;
}

export interface ChartCandlesOptions {
  symbol: string;
  timeframe: string;
  /** The MetaTrader source; null unless the source is of the kind "broker". */
  brokerConnId: string | null;
  /** The account's own name for the symbol. */
  brokerSymbol: string | null;
  /** Some connection of any platform is connected. */
  hasBroker: boolean;
  brokerBinding: SymbolBinding | null;
  /** The source is of the kind "crypto". */
  cryptoBound: boolean;
  bitgetMarketType: BitgetMarket | null;
  cryptoSourceSupported: boolean;
  dataIdentity: string;
  marketFallbackBlocked: boolean;
  /** Raised whenever the panel makes its chart anew. */
  chartVersion: number;

  view: ChartCandleView;
  /** The one list of the panel's bars. The loader replaces the list or its tail; live prices change its end. */
  barsRef: RefObject<Candle[]>;
  dataMetaRef: RefObject<ChartDataMeta | null>;
  needs: BarNeeds;
  /** When the last live Bitget price was applied, in ms; 0 for none. */
  bitgetLastTickMsRef: RefObject<number>;
  /** The user has taken over the price axis. */
  userScaledRef: RefObject<boolean>;

  setHasRealCandles(has: boolean): void;
  /** Raises the counter that says that the bars changed. */
  setBarsTick(raise: (tick: number) => number): void;
  setDataSource(source: ChartDataSource | null): void;
  /** For a user who waits at the left end. */
  setLoadingOlder(loading: boolean): void;
  setRecoveryStatus(status: RecoveryStatus | null): void;
}
