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
 * What a chart panel lends to everything that draws on it. The references hold null before the chart exists and after
 * it went, so each call reads them anew; calls into a chart that is already gone are guarded (`quietly` of the kit).
 */
export interface ChartHandles {
  chartRef: RefObject<ChartApi | null>;
  /** The main price series. It is there in every kind of chart, invisible under a line or an area. */
  seriesRef: RefObject<CandleSeries | null>;
  /** The element that the chart fills. */
  containerRef: RefObject<HTMLDivElement | null>;
  /** Holds the empty slots behind the last bar, so that they have times and coordinates. */
  whitespaceSeriesRef: RefObject<LineSeries | null>;
  /**
   * The bars shown, ascending. Live prices change the last one in place: read it when needed, never copy it to a state.
   * Only times connect a bar with its place on the time scale; the scale can begin before the list: see `visibleBars`.
   */
  barsRef: RefObject<readonly Candle[]>;
  /** The first and the last bar in view, as indexes of the list; null when none is. */
  visibleBars(): BarRange | null;
  /**
   * Who draws something at the newest bar tells how far back it leans, under the name that the user knows it by, and anew
   * whenever `barsTick` is raised. Only what is "whole" may be drawn. Null when it is drawn no longer.
   */
  need: BarNeeds["need"];
  /** What isn't drawn for want of older bars. */
  lackingStore: BarNeeds["lacking"];
  /**
   * Calls the listener in each frame in which the chart was drawn anew, and only then: nobody needs a frame loop or a
   * subscription to the visible range of his own. Silent while the chart is hidden. Answers what ends it.
   */
  onFrame(listener: () => void): () => void;
  /** Has the listeners called in the next frame, after a change that the chart itself knows nothing of. */
  requestFrame(): void;
  /** The newest bar has moved: at most every 200 ms, the last move always included. */
  onPrice(listener: () => void): () => void;
  /** Raised when the chart was made anew: whatever was attached attaches again. */
  chartVersion: number;
  /** Raised when bars were loaded or a new one began, not for a price within the running bar. */
  barsTick: number;
}

/** The chart's own dialogs. */
export type ChartDialogId = "settings" | "indicatorPicker" | "indicatorSettings";

/**
 * What an overlay gets; each takes what it needs. All but the two counters change rarely. What an overlay throws, also
 * in a listener of its frames and prices, costs only that overlay.
 */
export interface ChartOverlayProps extends ChartHandles {
  panelId: string;
  /** The panel's link group. */
  group: LinkGroup;
  symbol: string;
  /** The account's own name for it. */
  viewSymbol: string;
  timeframe: string;
  chartKind: ChartKind;
  /** Decimals of the chart's prices. */
  digits: number;
  rendererRef: RefObject<ChartIndicators | null>;
  dataSource: ChartDataSource | null;
  /** The account whose prices are shown. */
  brokerBinding: SymbolBinding | null;
  /** The market shown on a Bitget chart. */
  marketType: BitgetMarket | null;
  crypto: ChartCrypto;
  /** The account's market is closed. */
  rests: boolean;
  /** Without them there is no place for a price on the chart, and nothing that is drawn at one can be seen. */
  hasCandles: boolean;
  /** What the chart's overlays share about the exchange behind it. */
  exchangeRecord: Store<ChartExchangeRecord>;
  /** The look in force, every field filled. */
  look: ChartStyle;
  /** The chart keeps room behind its last bar. */
  rightMargin: boolean;
  /** Lets the price axis fit itself again, unless the user has taken it over. See `ChartPriceLines`. */
  refitPriceAxis(): void;
  /** `subject` is what the dialog is about, such as the id of an indicator. */
  openDialog(dialog: ChartDialogId, subject?: string): void;
}

/** The exchange behind a crypto chart. Without one the ids are null and `connected` is false. */
export interface ChartCrypto {
  connected: boolean;
  /** Such as "bitget". */
  exchangeId: string | null;
  exchangeName: string;
  /** The exchange's name for the chart's symbol. */
  pair: string | null;
  tier: "verified" | "community" | null;
}

/**
 * "opening": no price has come yet, and the last one shown may be old; "stale": none for a while; "dead": the stream closed
 * and is being opened again.
 */
export type StreamStatus = "opening" | "live" | "stale" | "dead";

/** All that a chart panel's view shows and switches. `useChartPanel` owns the chart behind it. */
export interface ChartPanelModel {
  /** For the overlays; the view puts `containerRef` on the element that the chart fills. */
  overlay: ChartOverlayProps;
  setSymbol: LinkedSymbol["setSymbol"];
  setTimeframe(timeframe: string): void;
  haOverlay: Readonly<HaOverlay>;
  source: ChartSourceState;
  market: ChartMarketState;
  /** Some connection of any platform is there, or expected back. */
  hasBroker: boolean;
  /** For certain, no connected account lists the symbol. */
  lacksSource: boolean;
  /** The bridge of the account shown runs on another machine. */
  isElsewhere: boolean;
  /** The chart shows an exchange's market. */
  cryptoBound: boolean;
  hasRealCandles: boolean;
  loadingOlder: boolean;
  streamStatus: StreamStatus;
  /** Set once the candles of a Bitget chart have been incomplete for a while. */
  recoveryHint: "retrying" | "gap" | null;
  setRightMargin(on: boolean): void;
  autoScroll: boolean;
  setAutoScroll(on: boolean): void;
  /** The dialogs that are open, with their subjects. */
  openDialogs: OpenChartDialogs;
  closeDialog(dialog: ChartDialogId): void;
}

export type OpenChartDialogs = Readonly<Partial<Record<ChartDialogId, { subject: string | undefined }>>>;

/** What the pointer is on. */
export interface IndicatorHit {
  /** The line's name. */
  linie: string;
  /** The indicator that it belongs to, where the line's name doesn't say so. */
  indikator: string | null;
  wert: string | null;
}

/** The indicators of one chart. */
export interface ChartIndicators {
  /** What lies nearest to a place in a pane, both in px of the pane; null where nothing is near. */
  hitAt(paneIndex: number, x: number, y: number): IndicatorHit | null;
  /** The chart goes, and may stand a little longer as it is. */
  leave(): void;
}
