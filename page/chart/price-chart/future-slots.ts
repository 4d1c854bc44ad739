import { LineSeries } from "lightweight-charts";
import { barBucket, futureTimePoints, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { INVISIBLE } from "../chart-look";
import { type ChartApi, kitTime, type TimeScale, type LineSeries as Whitespace } from "../kit";
import type { TradingWeek } from "./trading-week";

/**
 * How many empty bars to add beyond the wanted number, so that new ones are rarely needed. Adding empty bars is slow,
 * because the chart library then processes all bars.
 */
const SPARE = 60;

const weeks = new WeakMap<TimeScale, { week: TradingWeek; seconds: number }>();

/**
 * Returns the weekly trading hours of a chart's market (`week`), and for how many seconds of a bar the market is open
 * on average (`seconds`). Drawings need both to find the x coordinates of times before the first bar and after the last
 * empty bar.
 */
export const weekOn = (scale: TimeScale) => weeks.get(scale);

/** The empty bars after the last bar. They give future times a position, so that drawings can reach into the future. */
export class FutureSlots {
  readonly series: Whitespace;
  private readonly _scale: TimeScale;
  private readonly _seconds: number;
  private _week: TradingWeek | null = null;
  private _last = 0;
  private _count = 0;
  /** The number of empty bars after the last bar. */
  private _free = 0;

  /** `_calendar` is true if weekly bars begin on Monday and monthly bars on the first of the month, at 0:00 UTC. */
  constructor(
    chart: ChartApi,
    private readonly _timeframe: string,
    private readonly _calendar: boolean,
  ) {
    this._scale = chart.timeScale();
    this._seconds = timeframeSeconds(_timeframe);
    this.series = chart.addSeries(LineSeries, {
      color: INVISIBLE,
      lineWidth: 1,
      visible: false,
      priceLineVisible: false,
      lastValueVisible: false,
      crosshairMarkerVisible: false,
    });
  }

  /**
   * Sets the market's trading hours. Removes the empty bars outside these hours, because no candles will replace them.
   */
  setWeek(week: TradingWeek): void {
    this._week = week;
    const { _last: last, _count: count } = this;
    this._free = 0;
    if (last > 0) this.writeAll(last, count);
  }

  writeAll(lastTime: number | undefined, count: number): void {
    // If only older bars were loaded, the empty bars after the newest bar can stay as they are.
    if (this._free > 0 && lastTime === this._last && count === this._count) return;
    const points = lastTime === undefined ? [] : this._pointsAfter(lastTime, count + SPARE);
    this.series.setData(points.map(({ time }) => ({ time: kitTime(time) })));
    this._last = lastTime ?? 0;
    this._count = count;
    this._free = points.length;
    const [first, end] = [points[0], points.at(-1)];
    if (!this._week || !first || !end) return;
    const seconds = this._week.tradedBetween(first.time, end.time) / (points.length - 1);
    weeks.set(this._scale, { week: this._week, seconds });
  }

  /**
   * Call after new bars were written to the chart. Usually, they take the places of empty bars. Writes the empty bars
   * again only if too few are left, or if a new bar has a time that no empty bar had.
   */
  extend(bars: readonly Candle[]): void {
    let at = bars.length;
    while (at > 0 && (bars[at - 1] as Candle).time > this._last) at--;
    for (; at < bars.length && this._free > this._count; at++) {
      const { time } = bars[at] as Candle;
      if (time !== this._after(this._last)) break;
      this._last = time;
      this._free--;
    }
    if (at < bars.length) this.writeAll(bars.at(-1)?.time, this._count);
  }

  private _pointsAfter(lastTime: number, count: number): { time: number }[] {
    if (!this._week)
      return futureTimePoints(lastTime, this._seconds, count, this._calendar ? this._timeframe : undefined);
    let time = lastTime;
    return Array.from({ length: count }, () => {
      time = this._after(time);
      return { time };
    });
  }

  private _after(time: number): number {
    if (this._calendar) return barBucket(this._timeframe, time * 1000)?.nextTime ?? Number.NaN;
    const next = time + this._seconds;
    const week = this._week;
    if (week?.tradedBetween(next, next + this._seconds) !== 0) return next;
    // Return the start of the bar in which the market opens again.
    return next + Math.floor((week.timeAfter(next, 0) - next) / this._seconds) * this._seconds;
  }
}
