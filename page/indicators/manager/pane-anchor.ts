import { LineSeries } from "lightweight-charts";
import { type ChartApi, kitTime, type LineSeries as Line } from "../../chart/kit";
import type { Candle } from "../../state/types";
import type { ValueRange } from "./value-range";
import { valueText } from "./value-text";

/**
 * The series of a `PaneAnchor` gets a point for each new bar, and is cleared after this many points. Otherwise, the
 * chart's time scale would keep the times of old points, even after the chart has dropped the bars of these times.
 */
const MAX_POINTS = 500;

/** The indicator whose values the pane's axis shows. */
interface Shown {
  /** The range of the values in view, or null if there are none. */
  readonly range: ValueRange | null;
  readonly newestValue: number;
  /** Returns true if the axis must not write this number, because the number would overlap another label. */
  hidesFigure(value: number): boolean;
}

/**
 * An invisible series that gives a pane its value axis. It needs a data point, because the axis can't convert values to
 * px without one.
 */
export class PaneAnchor {
  readonly series: Line;
  private _range: ValueRange | null = null;
  private _lastTime = 0;
  private _points = 0;

  constructor(
    chart: ChartApi,
    paneIndex: number,
    private readonly _shown: Shown,
  ) {
    const options = {
      lineVisible: false,
      crosshairMarkerVisible: false,
      lastValueVisible: false,
      priceLineVisible: false,
      autoscaleInfoProvider: () => {
        this._range = _shown.range;
        return this._range && { priceRange: this._range };
      },
      priceFormat: {
        type: "custom",
        minMove: 1e-8,
        formatter: (value: number) => this._textOf(value),
        tickmarksFormatter: (values: readonly number[]) =>
          values.map((value) => (_shown.hidesFigure(value) ? "" : this._textOf(value))),
      },
    } as const;
    this.series = chart.addSeries(LineSeries, options, paneIndex);
    this.series.priceScale().applyOptions({ scaleMargins: { top: 0.06, bottom: 0.06 }, tickMarkDensity: 1.6 });
  }

  /**
   * Moves the series' invisible last point to the newest bar and the indicator's newest value, because the crosshair
   * can snap to this point.
   */
  moveTo(newest: Candle | undefined): void {
    const { newestValue } = this._shown;
    const time = newest?.time ?? 0;
    const point = { time: kitTime(time), value: Number.isFinite(newestValue) ? newestValue : 0 };
    if (time < this._lastTime || this._points >= MAX_POINTS) {
      this.series.setData(newest ? [point] : []);
      this._points = 1;
    } else if (newest) {
      this.series.update(point);
      if (time > this._lastTime) this._points++;
    }
    this._lastTime = time;
  }

  private _textOf(value: number): string {
    return valueText(value, this._range ? this._range.maxValue - this._range.minValue : 0);
  }
}
