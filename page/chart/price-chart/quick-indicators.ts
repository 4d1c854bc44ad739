import { HistogramSeries, type ISeriesApi, LineSeries, type LineWidth } from "lightweight-charts";
import type { Reach } from "../../feeds/chart-data/bar-needs";
import { ema, nextEma } from "../../feeds/maths/averages";
import { Study } from "../../feeds/maths/study";
import type { ChartColours } from "../../state/theme/theme-colors";
import type { Candle } from "../../state/types";
import { QUICK_EMA_COLORS } from "../chart-look";
import { type ChartApi, inOrder, kitTime, pointAt } from "../kit";
import { QUIET } from "./long-series";

const PERIODS = [20, 50, 200];
const idOf = (period: number) => `ema-${period}`;

/** Returns how many earlier bars an indicator of the toolbar needs. `id` is the toolbar's id for this indicator. */
export function quickReach(id: string): Reach {
  const study = new Study([]);
  for (const period of PERIODS) if (id === idOf(period)) ema(study, study.close, period);
  return study.reach;
}

/**
 * The indicators that the toolbar switches on with one click. A new point is calculated from the point before it, so a
 * new price takes little time. Indicators that are off have no points.
 */
export class QuickIndicators {
  private readonly _volume: VolumeColumns;
  private readonly _all: readonly QuickSeries[];

  constructor(
    private readonly _chart: ChartApi,
    colours: ChartColours,
  ) {
    this._volume = new VolumeColumns(_chart, colours);
    this._all = [this._volume, ...PERIODS.map((period) => new EmaLine(_chart, period))];
  }

  /** Shows the indicators with these ids, and hides all others. */
  show(ids: readonly string[], bars: readonly Candle[]): void {
    for (const series of this._all) {
      const shown = ids.includes(series.id);
      if (shown === series.shown) continue;
      series.shown = shown;
      series.writeAll(shown ? bars : []);
    }
    // Leave space for the volume below the candles.
    const bottom = ids.includes("volume") ? 0.28 : 0.05;
    const axis = this._chart.priceScale("right");
    // Set the margins only if they change. Otherwise, the chart library would redraw the whole chart for every new bar.
    if (axis.options().scaleMargins.bottom !== bottom) axis.applyOptions({ scaleMargins: { top: 0.05, bottom } });
  }

  recolour(colours: ChartColours, bars: readonly Candle[]): void {
    this._volume.colours = colours;
    if (this._volume.shown) this._volume.writeAll(bars);
  }

  writeAll(bars: readonly Candle[]): void {
    for (const series of this._all) if (series.shown) series.writeAll(bars);
  }

  writeTail(bars: readonly Candle[], from: number): void {
    for (const series of this._all) if (series.shown) series.writeTail(bars, from);
  }
}

interface QuickSeries {
  readonly id: string;
  shown: boolean;
  writeAll(bars: readonly Candle[]): void;
  /** Writes the bars from index `from`. The bars before it haven't changed. */
  writeTail(bars: readonly Candle[], from: number): void;
}

class VolumeColumns implements QuickSeries {
  readonly id = "volume";
  shown = false;
  private readonly _series: ISeriesApi<"Histogram">;
  private _lastTime = 0;

  constructor(
    chart: ChartApi,
    public colours: ChartColours,
  ) {
    this._series = chart.addSeries(HistogramSeries, { ...QUIET, priceFormat: { type: "volume" }, priceScaleId: "" });
    this._series.priceScale().applyOptions({ scaleMargins: { top: 0.78, bottom: 0 }, borderVisible: false });
  }

  writeAll(bars: readonly Candle[]): void {
    this._series.setData(inOrder(bars.map((bar) => this._column(bar))) as ReturnType<VolumeColumns["_column"]>[]);
    this._lastTime = bars.at(-1)?.time ?? 0;
  }

  writeTail(bars: readonly Candle[], from: number): void {
    for (let at = from; at < bars.length; at++) {
      const bar = bars[at] as Candle;
      this._series.update(this._column(bar), bar.time < this._lastTime);
    }
    this._lastTime = bars.at(-1)?.time ?? 0;
  }

  private _column({ time, open, close, volume = 0 }: Candle) {
    return {
      time: kitTime(time),
      value: volume,
      color: close >= open ? this.colours.volumeUp : this.colours.volumeDown,
    };
  }
}

class EmaLine implements QuickSeries {
  readonly id: string;
  shown = false;
  private readonly _series: ISeriesApi<"Line">;
  private _lastTime = 0;

  constructor(
    private readonly _chart: ChartApi,
    private readonly _period: number,
  ) {
    this.id = idOf(_period);
    this._series = _chart.addSeries(LineSeries, {
      ...QUIET,
      color: QUICK_EMA_COLORS[_period] ?? "#9aa4b2",
      lineWidth: 1 satisfies LineWidth,
      crosshairMarkerVisible: false,
      autoscaleInfoProvider: () => null,
    });
  }

  writeAll(bars: readonly Candle[]): void {
    const study = new Study(bars);
    const average = ema(study, study.close, this._period);
    study.computeFrom(0);
    const points = bars.map(({ time }, at) => {
      const value = average(at);
      return Number.isNaN(value) ? { time: kitTime(time) } : { time: kitTime(time), value };
    });
    this._series.setData([...inOrder(points)]);
    this._lastTime = bars.at(-1)?.time ?? 0;
  }

  writeTail(bars: readonly Candle[], from: number): void {
    const before = bars[from - 1];
    const point = before && pointAt(this._chart, this._series, before.time);
    if (!point || !("value" in point)) {
      this.writeAll(bars);
      return;
    }
    let value = point.value;
    for (let at = from; at < bars.length; at++) {
      const { time, close } = bars[at] as Candle;
      value = nextEma(value, close, this._period);
      this._series.update({ time: kitTime(time), value }, time < this._lastTime);
    }
    this._lastTime = bars.at(-1)?.time ?? 0;
  }
}
