import { LineSeries } from "lightweight-charts";
import { barBucket, futureTimePoints, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { INVISIBLE } from "../chart-look";
import { type ChartApi, kitTime, type LineSeries as Whitespace } from "../kit";

/** A longer pause is written anew. */
const MAX_STEPS = 20;

/** Empty places behind the last bar, where drawings and alerts can lie. */
export class FutureSlots {
  readonly series: Whitespace;
  private _last = 0;
  private _end = 0;
  private _count = 0;

  /** With `calendar` the slots follow real weeks and months. */
  constructor(
    chart: ChartApi,
    private readonly _timeframe: string,
    private readonly _calendar: boolean,
  ) {
    this.series = chart.addSeries(LineSeries, {
      color: INVISIBLE,
      lineWidth: 1,
      visible: false,
      priceLineVisible: false,
      lastValueVisible: false,
      crosshairMarkerVisible: false,
    });
  }

  writeAll(lastTime: number | undefined, count: number): void {
    // Older bars that come in front change nothing here.
    if (this._end > 0 && lastTime === this._last && count === this._count) return;
    const code = this._calendar ? this._timeframe : undefined;
    const points =
      lastTime === undefined ? [] : futureTimePoints(lastTime, timeframeSeconds(this._timeframe), count, code);
    this.series.setData(points.map(({ time }) => ({ time: kitTime(time) })));
    this._last = lastTime ?? 0;
    this._end = points.at(-1)?.time ?? 0;
    this._count = count;
  }

  /**
   * Moves on behind new bars. As long as they fall on the places kept for them, only the end needs a place more:
   * writing all anew is felt when every chart does so at the same second.
   */
  extend(bars: readonly Candle[]): void {
    let at = bars.length;
    while (at > 0 && (bars[at - 1] as Candle).time > this._last) at--;
    let fits = this._end > 0 && bars.length - at <= MAX_STEPS;
    for (; fits && at < bars.length; at++) {
      const { time } = bars[at] as Candle;
      fits = time === this._after(this._last);
      if (!fits) break;
      this._last = time;
      this._end = this._after(this._end);
      this.series.update({ time: kitTime(this._end) });
    }
    if (!fits) this.writeAll(bars.at(-1)?.time, this._count);
  }

  private _after(time: number): number {
    if (!this._calendar) return time + timeframeSeconds(this._timeframe);
    return barBucket(this._timeframe, time * 1000)?.nextTime ?? Number.NaN;
  }
}
