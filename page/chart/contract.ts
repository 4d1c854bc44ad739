import type { RefObject } from "react";
import type { BarNeeds } from "../feeds/chart-data/bar-needs";
import type { ChartDataSource, ChartMarketState, ChartSourceState } from "../feeds/chart-data/types";
import type { BitgetMarket } from "../feeds/market-types";
import type { Store } from "../state/storage/create-store";
import type { Candle, LinkGroup, SymbolBinding } from "../state/types";
import type { LinkedSymbol } from "../state/workspace/panel-links";
import type { ChartKind, HaOverlay } from "./chart-prefs-store";
import type { ChartExchangeRecord } from "./exchange-record";
import type { CandleSeries, ChartApi, LineSeries } from "./kit";
import type { ChartStyle } from "./price-chart/chart-style";
import type { BarRange } from "./price-chart/visible-bars";

/**
 * The parts of a chart panel that overlays may use. The refs are null before the chart exists and after it was removed,
 * so read them again for each use. Wrap calls into the chart in `quietly`, because they throw once the chart is
 * removed.
 */
export interface ChartHandles {
  chartRef: RefObject<ChartApi | null>;
  /** The candle series. It exists in all types of chart; line and area charts only make it invisible. */
  seriesRef: RefObject<CandleSeries | null>;
  /** The element that the chart fills. */
  containerRef: RefObject<HTMLDivElement | null>;
  /** A series of empty bars after the last bar. It gives future times a place on the time scale. */
  whitespaceSeriesRef: RefObject<LineSeries | null>;
  /**
   * The chart's bars, sorted by time. Live prices change the last bar in place, so read the list when you need it, and
   * never copy it into React state. An index in this list isn't a position on the time scale, because the scale can
   * begin earlier. To convert between them, use times, or `visibleBars`.
   */
  barsRef: RefObject<readonly Candle[]>;
  /** Returns the indexes of the first and last visible bar in `barsRef`, or null if no bar is visible. */
  visibleBars(): BarRange | null;
  /**
   * Call this before you draw something that depends on earlier bars, and again whenever `barsTick` changes. Draw only
   * if the result is "whole", because otherwise older bars are missing. The first argument is the name that the user
   * sees, for example the indicator's name. The second argument says how far back the bars must reach, or is null once
   * nothing is drawn any more.
   */
  need: BarNeeds["need"];
  /** The names of everything that can't be drawn yet because older bars are missing. */
  lackingStore: BarNeeds["lacking"];
  /**
   * Calls the listener in each frame in which the chart was redrawn, but not while the chart is hidden. Use this
   * instead of a frame loop or a subscription to the visible range. Returns a function that ends the subscription.
   */
  onFrame(listener: () => void): () => void;
  /**
   * Makes the chart call all `onFrame` listeners in the next frame. Use this after a change that doesn't redraw the
   * chart.
   */
  requestFrame(): void;
  /**
   * Calls the listener when live prices have changed the newest bar: at most every 200 ms, and always after the last
   * change.
   */
  onPrice(listener: () => void): () => void;
  /** Increases when the panel creates a new chart. Then attach everything again that was attached to the old chart. */
  chartVersion: number;
  /** Increases when bars were loaded or a new bar began, but not when a price changes the newest bar. */
  barsTick: number;
}

export type ChartDialogId = "settings" | "indicatorPicker" | "indicatorSettings";

/**
 * The props of every overlay. Apart from `chartVersion` and `barsTick`, they rarely change. If an overlay throws, only
 * this overlay fails. That includes errors in its listeners for frames and prices.
 */
export interface ChartOverlayProps extends ChartHandles {
  panelId: string;
  /** All panels of a link group show the same symbol. "none" if the panel is in no group. */
  group: LinkGroup;
  symbol: string;
  /** The symbol's name at the account whose prices the chart shows. */
  viewSymbol: string;
  timeframe: string;
  chartKind: ChartKind;
  /** The number of decimals of the chart's prices. */
  digits: number;
  rendererRef: RefObject<ChartIndicators | null>;
  dataSource: ChartDataSource | null;
  /** The account or exchange whose prices the chart shows. Null if the chart shows public prices without an account. */
  brokerBinding: SymbolBinding | null;
  /** Whether a Bitget chart shows spot or futures prices. Null on other charts, and while this isn't decided yet. */
  marketType: BitgetMarket | null;
  crypto: ChartCrypto;
  /** True while the account's market is closed. */
  rests: boolean;
  /**
   * False until the chart has candles. Without candles, the chart has no price scale, so nothing can be drawn at a
   * price.
   */
  hasCandles: boolean;
  /** The data of the chart's exchange, and the price lines of all overlays. */
  exchangeRecord: Store<ChartExchangeRecord>;
  /** The chart's current look, with a value for every field. */
  look: ChartStyle;
  /** True if the chart keeps empty space after its last bar. */
  rightMargin: boolean;
  /**
   * Adapts the price axis to the visible candles and the price lines near them, unless the user has scaled the axis.
   */
  refitPriceAxis(): void;
  /** Opens a dialog. `subject` says what the dialog is about, such as the id of an indicator. */
  openDialog(dialog: ChartDialogId, subject?: string): void;
}

/** The exchange of a crypto chart. On all other charts, the ids are null and `connected` is false. */
export interface ChartCrypto {
  connected: boolean;
  /** For example "bitget". */
  exchangeId: string | null;
  exchangeName: string;
  /** The exchange's name for the chart's symbol. */
  pair: string | null;
  tier: "verified" | "community" | null;
}

/**
 * The state of the live prices:
 * - "opening": no price has arrived yet, so the last price on the chart may be old.
 * - "stale": no price has arrived for some time.
 * - "dead": the connection was closed. The terminal opens it again.
 */
export type StreamStatus = "opening" | "live" | "stale" | "dead";

/** Everything that the view of a chart panel shows and can change. `useChartPanel` provides it. */
export interface ChartPanelModel {
  /** The props for the overlays. The view must set `containerRef` on the element that will contain the chart. */
  overlay: ChartOverlayProps;
  setSymbol: LinkedSymbol["setSymbol"];
  setTimeframe(timeframe: string): void;
  haOverlay: Readonly<HaOverlay>;
  source: ChartSourceState;
  market: ChartMarketState;
  /** True if any account or exchange is connected, or if the chart's own account is reconnecting. */
  hasBroker: boolean;
  /** True once it is certain that no connected account has the symbol. */
  lacksSource: boolean;
  /** True if the chart's account is connected through a bridge on another computer. */
  isElsewhere: boolean;
  /** True if the chart shows the market of an exchange. */
  cryptoBound: boolean;
  hasRealCandles: boolean;
  loadingOlder: boolean;
  streamStatus: StreamStatus;
  /** Says what is wrong if the candles of a Bitget chart have been incomplete for some time; otherwise null. */
  recoveryHint: "retrying" | "gap" | null;
  /**
   * The time after which the chart of an account on another computer lacks candles, by the clock of the chart's bars.
   * Null if no candles are missing.
   */
  gapAfter: number | null;
  setRightMargin(on: boolean): void;
  autoScroll: boolean;
  setAutoScroll(on: boolean): void;
  /** The open dialogs, by id. `subject` says what a dialog is about, such as the id of an indicator. */
  openDialogs: OpenChartDialogs;
  closeDialog(dialog: ChartDialogId): void;
}

export type OpenChartDialogs = Readonly<Partial<Record<ChartDialogId, { subject: string | undefined }>>>;

/** The indicator line under the pointer. */
export interface IndicatorHit {
  /** The name of the line. */
  linie: string;
  /** The name of the line's indicator. Null if the name of the line already says it. */
  indikator: string | null;
  wert: string | null;
}

/** The methods of a chart's `IndicatorManager` that the chart panel and its overlays may call. */
export interface ChartIndicators {
  /** Returns the indicator line nearest to a point, or null if none is near. `x` and `y` are in px within the pane. */
  hitAt(paneIndex: number, x: number, y: number): IndicatorHit | null;
  /**
   * Call this before the chart is removed. The old chart may stay visible for a moment, but must not change any more.
   */
  leave(): void;
}
