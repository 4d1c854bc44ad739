import { lastBarAt } from "../../chart/last-bar-at";
import { firstChangedBar } from "../../feeds/chart-data/candle-merge";
import type { Candle } from "../../state/types";

/**
 * A full chart drops its oldest bar with each new one, and to compute all indicators anew would be felt once a minute.
 * So many dropped bars are kept before that.
 */
const MAX_SURPLUS = 1000;

/** The bars that the indicators are computed over: the chart's own, and for a while those that it has dropped. */
export class FollowedBars {
  private _chartBars: readonly Candle[] = [];
  private _list: Candle[] = [];
  private _newest: Candle | null = null;
  private _moves = 0;

  get list(): readonly Candle[] {
    return this._list;
  }

  /** Answers whether the list only went on: its newest bar moved, or others came behind it. */
  follow(bars: readonly Candle[]): boolean {
    const dropped = bars[0] ? lastBarAt(this._list, bars[0].time) : -1;
    const changed = firstChangedBar(this._list, bars);
    const goesOn = dropped >= 0 && dropped <= MAX_SURPLUS && dropped + changed >= this._list.length - 1;
    if (!goesOn) this._list = [...bars];
    else {
      this._list.length = dropped + changed;
      for (let at = changed; at < bars.length; at++) this._list.push(bars[at] as Candle);
    }
    this._chartBars = bars;
    return goesOn;
  }

  /** Follows the bars that have come since, and answers whether they only came behind the others. */
  goOn(): boolean {
    const newest = this._chartBars.at(-1)?.time ?? 0;
    return newest > (this._list.at(-1)?.time ?? newest) && this.follow(this._chartBars);
  }

  /** Counts how often the newest bar has moved. Live prices change it in the chart's list, in place or for another. */
  moves(): number {
    const now = this._chartBars.at(-1);
    const last = this._list.length - 1;
    if (!now || now.time !== this._list[last]?.time || isSame(now, this._newest)) return this._moves;
    this._list[last] = now;
    this._newest = { ...now };
    return ++this._moves;
  }
}

const isSame = (a: Candle, b: Candle | null) =>
  a.close === b?.close && a.high === b.high && a.low === b.low && a.volume === b.volume && a.time === b.time;
