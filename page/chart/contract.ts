import type { RefObject } from "react";
import type { ChartDataSource, ChartMarketState, ChartSourceState } from "../feeds/chart-data/types";
import type { BitgetMarket } from "../feeds/market-types";
import type { ChartDesign } from "../indicators/chart-design-store";
import type { IndicatorInstance } from "../indicators/indicator-store";
import type { Candle, Connection, LinkGroup, SymbolBinding } from "../state/types";
import type { ChartKind, HaOverlay } from "./chart-prefs-store";
import type { CandleSeries, ChartApi, LineSeries } from "./kit";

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
   * Only times connect a bar with its place on the time scale; the scale can begin before the list.
   */
  barsRef: RefObject<readonly Candle[]>;
  /** Raised when the chart was made anew: whatever was attached attaches again. */
  chartVersion: number;
  /** Raised when bars were loaded or a new one began, not for a price within the running bar. */
  barsTick: number;
}

/** What an overlay gets; each takes what it needs. All but the two counters change rarely. */
export interface ChartOverlayProps extends ChartHandles {
  panelId: string;
  symbol: string;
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

/** "stale": no price for a while; "dead": the stream closed and is being opened again. */
export type StreamStatus = "live" | "stale" | "dead";

/** All that a chart panel's view shows and switches. `useChartPanel` owns the chart behind it. */
export interface ChartPanelModel {
  /** For the overlays; the view puts `containerRef` on the element that the chart fills. */
  overlay: ChartOverlayProps;
  /** The panel's link group. */
  group: LinkGroup;
  setSymbol(symbol: string): void;
  setTimeframe(timeframe: string): void;
  haOverlay: Readonly<HaOverlay>;
  source: ChartSourceState;
  market: ChartMarketState;
  /** Some connection of any platform is connected. */
  hasBroker: boolean;
  /** For certain, no connected account lists the symbol. */
  lacksSource: boolean;
  /** The chart shows an exchange's market. */
  cryptoBound: boolean;
  cryptoConnection: Connection | null;
  /** The look in force, every field filled. */
  design: Required<ChartDesign>;
  hasRealCandles: boolean;
  loadingOlder: boolean;
  streamStatus: StreamStatus;
  /** Set once the candles of a Bitget chart have been incomplete for a while. */
  recoveryHint: "retrying" | "gap" | null;
  rightMargin: boolean;
  setRightMargin(on: boolean): void;
  autoScroll: boolean;
  setAutoScroll(on: boolean): void;
  /** Lets the price axis fit itself again, unless the user has taken it over. See `useAxisFollowsLines`. */
  refitPriceAxis(): void;
}

export interface IndicatorContext {
  symbol: string;
  timeframe: string;
  quelle: "bitget" | "binance" | "oanda" | null;
  marktTyp: BitgetMarket | null;
}

/** The indicators of one chart. */
export interface ChartIndicators {
  setKontext(context: IndicatorContext): void;
  sync(instances: readonly IndicatorInstance[], bars: readonly Candle[]): void;
  updateLast(bars: readonly Candle[]): void;
  dispose(): void;
}

export type PriceLineKind = "sl" | "tp" | "entry" | "alert" | "liq" | "stopout" | "liqpreview" | "be" | "tranche";
/** "ki" is the AI trader. */
export type PriceLineSource = "draft" | "risk" | "alert" | "info" | "position" | "ki";

/** One horizontal level on a chart: a line of the kit with its axis label, and a floating label, the pill. */
export interface PriceLine {
  /** Unique within one chart. */
  id: string;
  price: number;
  kind: PriceLineKind;
  source: PriceLineSource;
  draggable: boolean;
  label?: string;
  dim?: boolean;
  /** Shown on hover; may hold line breaks. */
  titleText?: string;
  /** The pill shows the label as it is. */
  exactLabel?: boolean;
  /** Where an entry's pill sits; with "beide" the axis carries the whole label as well. */
  schildOrt?: "links" | "rechts" | "beide";
  wert?: { text: string; positiv: boolean };
  onDrag?: (price: number) => void;
  /** Once, after a drag that changed the price. */
  onDragEnd?: (price: number) => void;
  onRemove?: () => void;
  /** The remove button needs a second click. */
  confirmRemove?: boolean;
  onClick?: () => void;
}
