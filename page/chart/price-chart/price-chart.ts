import { CrosshairMode, createChart, type LogicalRange } from "lightweight-charts";
import type { ChartCandleView } from "../../feeds/chart-data/types";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import type { ChartKind, HaOverlayMode } from "../chart-prefs-store";
import { type CandleSeries, type ChartApi, kitTime, type LineSeries, quietly, removeChart } from "../kit";
import { type ChartStyle, styleOptions } from "./chart-style";
import { ChartView, type Range } from "./chart-view";
import { FutureSlots } from "./future-slots";
import { PriceSeries } from "./price-series";
import { QuickIndicators } from "./quick-indicators";
import type { TradingWeek } from "./trading-week";

/** The properties of a chart that can't be changed later. To change one of them, create a new chart. */
export interface ChartShape {
  kind: ChartKind;
  overlay: HaOverlayMode | "off";
  timeframe: string;
  /** True if weekly bars begin on Monday and monthly bars on the first of the month, at 0:00 UTC, as on an exchange. */
  calendar: boolean;
}

/** What the user sees: the visible bars relative to the newest bar, and the price range if the user has chosen one. */
export interface ChartLook {
  bars: Range | null;
  prices: { from: number; to: number } | null;
}

/** If more bars than this have changed, it is faster to write all bars again. */
const MAX_TAIL = 50;
/**
 * The chart library can't remove old bars. So when the panel drops its oldest bars, they stay on the chart. If more
 * than this many have stayed, the panel's bars are all written again, which removes the dropped ones.
 */
const MAX_SURPLUS = 1000;
const LONGEST_WAIT_MS = 5000;

/**
 * A chart of the chart library, with the series that the panel itself shows: the prices, and the quick indicators,
 * which the toolbar switches on with one click.
 */
export class PriceChart implements ChartCandleView {
  readonly kit: ChartApi;
  readonly candles: CandleSeries;
  readonly whitespace: LineSeries;
  readonly view: ChartView;
  private readonly _prices: PriceSeries;
  private readonly _quick: QuickIndicators;
  private readonly _future: FutureSlots;
  private _lastTime = 0;
  private _previousChart: PriceChart | null = null;

  constructor(
    element: HTMLElement,
    { kind, overlay, timeframe, calendar }: ChartShape,
    private _style: ChartStyle,
    private _rightOffset: number,
    private _futureBars: number,
  ) {
    const { timeScale, ...options } = styleOptions(_style);
    this.kit = createChart(element, {
      ...options,
      autoSize: true,
      timeScale: {
        ...timeScale,
        // The time of day is meaningless for bars of a day or longer.
        timeVisible: timeframeSeconds(timeframe) < timeframeSeconds("D1"),
        secondsVisible: false,
        rightOffset: _rightOffset,
        minBarSpacing: 0.04,
        shiftVisibleRangeOnNewBar: false,
      },
    });
    this._prices = new PriceSeries(this.kit, kind, overlay, _style);
    this._quick = new QuickIndicators(this.kit, _style.colours);
    this._future = new FutureSlots(this.kit, timeframe, calendar);
    this.candles = this._prices.candles;
    this.whitespace = this._future.series;
    this.view = new ChartView(this.kit, this.candles);
    this.onResize(() => this.view.resized(this.lastPosition(), this._rightOffset));
  }

  setSeriesData(bars: readonly Candle[], from: number): boolean {
    this.view.keepDuring(() => {
      if (!this._writeTail(bars, from)) this._writeAll(bars);
    });
    return true;
  }

  clearSeries(): void {
    this._writeAll([]);
  }

  /** Writes the bars that live prices have changed or added since the last call. Returns the number of new bars. */
  writeNewest(bars: readonly Candle[]): number {
    this._keepAxisWidth();
    const last = bars.length - 1;
    let from = last;
    while (from > 0 && (bars[from - 1] as Candle).time >= this._lastTime) from--;
    if (last < 0 || (bars[last] as Candle).time < this._lastTime) return 0;
    if (from === last && (bars[last] as Candle).time === this._lastTime) {
      this._prices.writeBar(bars[last] as Candle, bars[last - 1], false);
      return 0;
    }
    this.setSeriesData(bars, from);
    this._dropSurplus(bars);
    return last - from;
  }

  /**
   * Updates the toolbar's indicators, such as the moving averages, to the newest price. Called less often than
   * `writeNewest`, to save time.
   */
  updateQuickIndicators(bars: readonly Candle[]): void {
    if (this._lastTime > 0 && bars.at(-1)?.time === this._lastTime)
      quietly(() => this._quick.writeTail(bars, bars.length - 1));
  }

  fitView(bars: readonly Candle[]): void {
    this.view.fit(bars.length);
  }

  look(): ChartLook {
    const axis = this.candles.priceScale();
    const isChosen = quietly(() => !axis.options().autoScale);
    return {
      bars: this.view.rangeFrom(this.lastPosition()),
      prices: (isChosen && quietly(() => axis.getVisibleRange())) || null,
    };
  }

  /** Restores what the user saw on another chart of the same bars. */
  lookAs({ bars, prices }: ChartLook): void {
    this.view.fit(this.lastPosition() + 1, bars);
    if (prices) quietly(() => this.candles.priceScale().setVisibleRange(prices));
  }

  get newestTime(): number {
    return this._lastTime;
  }

  pixelsBetween(price: number, other: number): number {
    const y = this.candles.priceToCoordinate(price);
    const otherY = this.candles.priceToCoordinate(other);
    return y === null || otherY === null ? Number.POSITIVE_INFINITY : Math.abs(y - otherY);
  }

  /** Scrolls to the newest bar if it isn't in view. The zoom stays the same. */
  showNewest(): void {
    const { range } = this.view;
    const newest = this.lastPosition();
    if (!range || newest < 0 || (range.from <= newest && newest <= range.to)) return;
    const width = range.to - range.from;
    // The margin can be wider than the visible range if the user has zoomed in.
    const to = newest + Math.min(this._rightOffset, width / 2);
    this.view.moveTo({ from: to - width, to });
  }

  /** Returns the index of the newest bar on the time scale, or -1 if the chart has no bars. */
  lastPosition(): number {
    return this.kit.timeScale().timeToIndex(kitTime(this._lastTime)) ?? -1;
  }

  /** Returns the height of everything below the candles: the panes of indicators and the time axis. */
  heightBelowCandles(): number {
    const below = this.kit.panes().slice(1);
    // Each pane has a separator of 1 px above it.
    return below.reduce((sum, pane) => sum + pane.getHeight() + 1, this.kit.timeScale().height());
  }

  barsAfter(time: number): number {
    return this.lastPosition() - (this.kit.timeScale().timeToIndex(kitTime(time), true) ?? 0);
  }

  onVisibleRangeChange(listener: (range: LogicalRange | null) => void): () => void {
    const scale = this.kit.timeScale();
    scale.subscribeVisibleLogicalRangeChange(listener);
    return () => quietly(() => scale.unsubscribeVisibleLogicalRangeChange(listener));
  }

  /** Returns false while the chart is hidden behind another tab. */
  isOnPage(): boolean {
    return this.kit.chartElement().isConnected;
  }

  onResize(listener: () => void): () => void {
    const scale = this.kit.timeScale();
    scale.subscribeSizeChange(listener);
    return () => quietly(() => scale.unsubscribeSizeChange(listener));
  }

  restyle(style: ChartStyle, bars: readonly Candle[]): void {
    if (style === this._style) return;
    // Smaller text may need a narrower axis, so reset the minimum width.
    if (style.fontSize !== this._style.fontSize) this.candles.priceScale().applyOptions({ minimumWidth: 0 });
    this._style = style;
    this.kit.applyOptions(styleOptions(style));
    this._prices.restyle(style);
    this._quick.recolour(style.colours, bars);
  }

  setDigits(digits: number): void {
    this._prices.setDigits(digits);
  }

  /**
   * Keeps the price axis from getting narrower. Otherwise, its width would change with the length of the price label.
   * That would move the candles sideways, and the chart library would lay out and paint all panes again. Call this
   * before writing a price, so that it doesn't cause an extra redraw.
   */
  private _keepAxisWidth(): void {
    const axis = this.candles.priceScale();
    const width = axis.width();
    if (width > axis.options().minimumWidth) axis.applyOptions({ minimumWidth: width });
  }

  showQuickIndicators(ids: readonly string[], bars: readonly Candle[]): void {
    this._quick.show(ids, bars);
  }

  setFutureBars(count: number, bars: readonly Candle[]): void {
    if (count === this._futureBars) return;
    this._futureBars = count;
    this.view.keepDuring(() => this._future.writeAll(bars.at(-1)?.time, count));
  }

  /** Makes the time axis after the newest bar skip the times when the account's market is closed. */
  setTradingWeek(week: TradingWeek): void {
    this.view.keepDuring(() => this._future.setWeek(week));
  }

  setRightOffset(bars: number): void {
    if (bars === this._rightOffset) return;
    this._rightOffset = bars;
    this.kit.timeScale().applyOptions({ rightOffset: bars });
  }

  setCrosshair(mode: "free" | "magnet" | "hidden"): void {
    const modes = { free: CrosshairMode.Normal, magnet: CrosshairMode.MagnetOHLC, hidden: CrosshairMode.Hidden };
    this.kit.applyOptions({ crosshair: { mode: modes[mode] } });
  }

  /** Keeps the previous chart visible until this chart has candles, but for a few seconds at most. */
  waitBehind(before: PriceChart | null): void {
    this._previousChart = before;
    if (before) setTimeout(() => this._endWait(), LONGEST_WAIT_MS);
  }

  /**
   * Call this when a new chart replaces this one. Returns the chart that should stay visible until the new chart has
   * candles: this chart or, if it never had candles, the older chart that is still visible in its place.
   */
  leave(): PriceChart | null {
    if (this._lastTime > 0) return this;
    const before = this._previousChart;
    this._previousChart = null;
    this.remove();
    return before;
  }

  remove(): void {
    this._endWait();
    removeChart(this.kit);
  }

  private _endWait(): void {
    this._previousChart?.remove();
    this._previousChart = null;
  }

  private _writeAll(bars: readonly Candle[]): void {
    // Write the few empty future bars before the many candles: when a series brings new times, the chart library
    // renumbers all points that it already has.
    quietly(() => this._future.writeAll(bars.at(-1)?.time, this._futureBars));
    this._prices.writeAll(bars);
    this._lastTime = bars.at(-1)?.time ?? 0;
    if (this._lastTime > 0) this._endWait();
    quietly(() => this._quick.writeAll(bars));
  }

  /**
   * Writes only the bars from index `from`. Returns false if that isn't possible, for example because a gap was filled.
   */
  private _writeTail(bars: readonly Candle[], from: number): boolean {
    if (this._lastTime === 0 || from < 1 || bars.length - from > MAX_TAIL) return false;
    try {
      for (let at = from; at < bars.length; at++) {
        const bar = bars[at] as Candle;
        this._prices.writeBar(bar, bars[at - 1], bar.time < this._lastTime);
      }
    } catch {
      return false;
    }
    this._lastTime = (bars.at(-1) as Candle).time;
    quietly(() => this._quick.writeTail(bars, from));
    quietly(() => this._future.extend(bars));
    return true;
  }

  private _dropSurplus(bars: readonly Candle[]): void {
    const first = bars[0];
    const surplus = first && this.kit.timeScale().timeToIndex(kitTime(first.time));
    if (surplus && surplus > MAX_SURPLUS) this.view.keepDuring(() => this._writeAll(bars));
  }
}
