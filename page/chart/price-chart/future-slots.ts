import { LineSeries } from "lightweight-charts";
import { barBucket, futureTimePoints, timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { INVISIBLE } from "../chart-look";
import { type ChartApi, kitTime, type TimeScale, type LineSeries as Whitespace } from "../kit";
import type { TradingWeek } from "./trading-week";

/** A longer pause is written anew. */
const MAX_STEPS = 20;

const weeks = new WeakMap<TimeScale, { week: TradingWeek; seconds: number }>();

/** The market's week, and for how long it trades from one place to the next: for who reckons on behind the last one. */
export const weekOn = (scale: TimeScale) => weeks.get(scale);

/** Empty places behind the last bar, where drawings and alerts can lie. */
export class FutureSlots {
  readonly series: Whitespace;
  private readonly _scale: TimeScale;
  private readonly _seconds: number;
  private _week: TradingWeek | null = null;
  private _last = 0;
  private _end = 0;
  private _count = 0;

  /** With `calendar` the slots follow real weeks and months. */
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

  /** No candle will come while the market rests, so there is no place for one. */
  setWeek(week: TradingWeek): void {
    this._week = week;
    const { _last: last, _count: count } = this;
    this._end = 0;
    if (last > 0) this.writeAll(last, count);
  }

  writeAll(lastTime: number | undefined, count: number): void {
    // Older bars that come in front change nothing here.
    if (this._end > 0 && lastTime === this._last && count === this._count) return;
    const points = lastTime === undefined ? [] : this._pointsAfter(lastTime, count);
    this.series.setData(points.map(({ time }) => ({ time: kitTime(time) })));
    this._last = lastTime ?? 0;
    this._end = points.at(-1)?.time ?? 0;
    this._count = count;
    const [first] = points;
    if (!this._week || !first) return;
    const seconds = this._week.tradedBetween(first.time, this._end) / (points.length - 1);
    weeks.set(this._scale, { week: this._week, seconds });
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
    // That in which the market opens again.
    return next + Math.floor((week.timeAfter(next, 0) - next) / this._seconds) * this._seconds;
  }
}
