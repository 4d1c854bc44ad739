import { lastBarAt } from "../../chart/last-bar-at";
import { firstChangedBar } from "../../feeds/chart-data/candle-merge";
import type { Candle } from "../../state/types";
import { UNSETTLED_BARS } from "../engine/run-indicator";

/**
 * How many bars `FollowedBars` may keep after the chart has dropped them. A full chart drops its oldest bar with each
 * new bar. If the list of bars began with another bar each time, all values of all indicators would have to be
 * calculated again.
 */
const MAX_SURPLUS = 1000;

/** The bars for which the indicators are calculated: the chart's bars, and older ones that the chart has dropped. */
export class FollowedBars {
  private _chartBars: readonly Candle[] = [];
  private _list: Candle[] = [];
  private _newest: Candle | null = null;
  private _moves = 0;

  /** Returns the same array as long as only the newest bars change. For a new array, calculate all values again. */
  get list(): readonly Candle[] {
    return this._list;
  }

  follow(bars: readonly Candle[]): void {
    this._chartBars = bars;
    this.addNewBars();
    this.countChanges();
    const dropped = bars[0] ? lastBarAt(this._list, bars[0].time) : -1;
    const hasOnlyDropped = dropped >= 0 && dropped + bars.length === this._list.length;
    if (!hasOnlyDropped || dropped > MAX_SURPLUS || firstChangedBar(this._list, bars) < bars.length)
      this._list = [...bars];
  }

  /**
   * Adds the chart's bars that are newer than the last bar in the list, and returns true if there are any. Does nothing
   * if the list is empty or ends before the chart's first bar. In these cases, `follow` replaces the list.
   */
  addNewBars(): boolean {
    const newest = this._list.at(-1);
    const next = newest ? lastBarAt(this._chartBars, newest.time) + 1 : 0;
    if (next === 0) return false;
    for (let at = next; at < this._chartBars.length; at++) this._list.push(this._chartBars[at] as Candle);
    return next < this._chartBars.length;
  }

  /** Updates the newest bars of the list, and returns how often the newest bars have changed so far. */
  countChanges(): number {
    const { _chartBars: bars, _list: list } = this;
    const last = list.length - 1;
    let at = bars.length - 1;
    while (at > 0 && (bars[at] as Candle).time > (list[last]?.time ?? 0)) at--;
    const newest = bars[at];
    if (!newest || newest.time !== list[last]?.time) return this._moves;
    let hasMoved = !isSame(newest, this._newest);
    for (let back = 0; back < UNSETTLED_BARS && bars[at - back]?.time === list[last - back]?.time; back++) {
      const bar = bars[at - back];
      if (!bar || bar === list[last - back]) continue;
      list[last - back] = bar;
      hasMoved = true;
    }
    if (hasMoved) this._newest = { ...newest };
    return hasMoved ? ++this._moves : this._moves;
  }
}

const isSame = (a: Candle, b: Candle | null) =>
  a.close === b?.close && a.high === b.high && a.low === b.low && a.volume === b.volume && a.time === b.time;
