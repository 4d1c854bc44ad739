import {
  AreaSeries,
  type CandlestickData,
  CandlestickSeries,
  type ISeriesApi,
  LineSeries,
  type UTCTimestamp,
} from "lightweight-charts";
import type { Candle } from "../../state/types";
import { candleColorOptions, translucentCandles } from "../chart-look";
import type { ChartKind, HaOverlayMode } from "../chart-prefs-store";
import { type HeikinAshiState, toHeikinAshi, updateHeikinAshi } from "../heikin-ashi";
import { type CandleSeries, type ChartApi, inOrder, kitTime, pointAt, quietly } from "../kit";
import { priceFormatFor } from "../price-texts";
import type { ChartStyle } from "./chart-style";
import { addLongSeries, QUIET } from "./long-series";
import { NewestValueLabel } from "./newest-value-label";

type Companion =
  { shows: "close"; series: ISeriesApi<"Line"> | ISeriesApi<"Area"> } | { shows: "candles"; series: CandleSeries };

/** The candle series of a chart, and the line, area or second candle series that some types of chart also need. */
export class PriceSeries {
  /** Overlays are attached to this series, so line and area charts have it too, but make it invisible. */
  readonly candles: CandleSeries;
  private readonly _companion: Companion | null;
  private readonly _candleLabel: NewestValueLabel | null;
  private readonly _closeLabel: NewestValueLabel | null;
  private readonly _heikinAshi: { current: HeikinAshiState | null } = { current: null };

  constructor(
    private readonly _chart: ChartApi,
    private readonly _kind: ChartKind,
    private readonly _overlay: HaOverlayMode | "off",
    style: ChartStyle,
  ) {
    // Add the real candles before the main series, so that they are painted behind it.
    const under = _overlay === "realCandles" ? addLongSeries(_chart, CandlestickSeries, QUIET) : null;
    this.candles = addLongSeries(_chart, CandlestickSeries, this._showsCandles() ? {} : QUIET);
    this._companion = under ? { shows: "candles", series: under } : this._addCloses();
    this._candleLabel = this._showsCandles() ? new NewestValueLabel(this.candles) : null;
    this._closeLabel = this._companion?.shows === "close" ? new NewestValueLabel(this._companion.series) : null;
    this.restyle(style);
  }

  restyle({ design, colours, overlayOpacity }: ChartStyle): void {
    this.candles.applyOptions(candleColorOptions(design, this._showsCandles()));
    if (this._companion?.shows === "candles")
      this._companion.series.applyOptions(translucentCandles(design, overlayOpacity));
    else if (this._kind === "area")
      this._companion?.series.applyOptions({
        lineColor: colours.line,
        topColor: colours.areaTop,
        bottomColor: colours.areaBottom,
      });
    else this._companion?.series.applyOptions({ color: this._kind === "line" ? colours.line : colours.text });
    this._candleLabel?.paint(design.bull, design.bear);
    this._closeLabel?.paint(this._kind === "heikin-ashi" ? colours.text : colours.line);
  }

  setDigits(digits: number): void {
    const priceFormat = priceFormatFor(digits);
    this.candles.applyOptions({ priceFormat });
    this._companion?.series.applyOptions({ priceFormat });
  }

  writeAll(bars: readonly Candle[]): void {
    this.candles.setData(points(this._kind === "heikin-ashi" ? toHeikinAshi(bars, this._heikinAshi) : bars));
    const companion = this._companion;
    if (companion)
      quietly(() =>
        companion.shows === "candles"
          ? companion.series.setData(points(bars))
          : companion.series.setData(bars.map(({ time, close }) => ({ time: kitTime(time), value: close }))),
      );
    this._moveLabels();
  }

  /** Replaces the bar with the same time, or adds a new bar. `isOlder` must be true if the series has newer bars. */
  writeBar(bar: Candle, before: Candle | undefined, isOlder: boolean): void {
    this.candles.update(point(this._kind === "heikin-ashi" ? this._toHeikinAshi(bar, before) : bar), isOlder);
    const companion = this._companion;
    try {
      if (companion?.shows === "candles") companion.series.update(point(bar), isOlder);
      else companion?.series.update({ time: kitTime(bar.time), value: bar.close }, isOlder);
    } catch {
      // Ignore this error, because only the main series is essential.
    }
    if (!isOlder) this._moveLabels();
  }

  private _moveLabels(): void {
    this._candleLabel?.move();
    this._closeLabel?.move();
  }

  private _showsCandles(): boolean {
    return this._kind === "candles" || this._kind === "heikin-ashi";
  }

  private _addCloses(): Companion | null {
    const chart = this._chart;
    if (this._kind === "line")
      return { shows: "close", series: addLongSeries(chart, LineSeries, { lineWidth: 2, priceLineVisible: false }) };
    if (this._kind === "area")
      return { shows: "close", series: addLongSeries(chart, AreaSeries, { lineWidth: 2, priceLineVisible: false }) };
    if (this._overlay !== "realLine") return null;
    const options = { lineWidth: 1, priceLineVisible: false, crosshairMarkerVisible: false } as const;
    return { shows: "close", series: addLongSeries(chart, LineSeries, options) };
  }

  private _toHeikinAshi(bar: Candle, before: Candle | undefined) {
    if (this._heikinAshi.current?.time !== bar.time) {
      const last = before && pointAt(this._chart, this.candles, before.time);
      const known = last && "open" in last;
      this._heikinAshi.current = known ? { time: before.time, open: last.open, close: last.close } : null;
    }
    return updateHeikinAshi(bar, this._heikinAshi);
  }
}

/** Returns the bars for `setData`. They needn't be copied, because the chart library doesn't change them. */
const points = (bars: readonly Omit<Candle, "volume">[]) => inOrder(bars) as CandlestickData<UTCTimestamp>[];

/** Returns a bar for `update`. It must be a new object, because the chart library adds a field to it. */
const point = ({ time, open, high, low, close }: Omit<Candle, "volume">) => ({
  time: kitTime(time),
  open,
  high,
  low,
  close,
});
