import { MismatchDirection } from "lightweight-charts";
import { initialVisibleRange } from "../chart-look";
import { type CandleSeries, type ChartApi, kitTime, quietly } from "../kit";

/** A range of positions on the time scale. Each bar has one position. */
export interface Range {
  from: number;
  to: number;
}

/** The user still counts as watching the newest bar if it is at most this many bars beyond the right edge. */
const JUST_LEFT = 1;
const ROUNDING = 1e-6;

/**
 * Returns by how many bars the view must move after `added` new bars. If the newest bar was in view, it stays in view.
 * If the user looks at older bars, the view doesn't move. `room` is the empty space in view after the newest bar, in
 * bars. New bars first fill the part of `room` that exceeds `margin`.
 */
export function stepsToFollow(room: number, added: number, margin: number): number {
  return room < -JUST_LEFT ? 0 : Math.max(0, added - Math.max(0, room - margin));
}

/** Manages the visible range of a chart, and keeps the same candles in view when data or the chart's size changes. */
export class ChartView {
  /** A range that was set but isn't drawn yet. Until then, the chart library returns the old range. */
  private _next: Range | null = null;
  private _width = 0;
  /** True while the first range can't be set, because the chart has no width yet. */
  private _isUnfitted = false;
  private _wanted: Range | null = null;

  constructor(
    private readonly _chart: ChartApi,
    private readonly _candles: CandleSeries,
  ) {}

  get range(): Range | null {
    return this._next ?? quietly(() => this._chart.timeScale().getVisibleLogicalRange()) ?? null;
  }

  moveTo(range: Range): void {
    quietly(() => this._chart.timeScale().setVisibleLogicalRange(range));
    this._next = range;
    // Keep `_next` until the chart library has drawn the new range. The library draws in a frame callback that it has
    // requested before this one, so the range is drawn when this callback runs.
    requestAnimationFrame(() => {
      if (this._next === range) this._next = null;
    });
  }

  /**
   * Sets the initial visible range of a chart with `barCount` bars. If `wanted` is given, restores this earlier range
   * instead. The positions in `wanted` are relative to the newest bar.
   */
  fit(barCount: number, wanted: Range | null = null): void {
    const scale = this._chart.timeScale();
    // A chart behind another tab has no width. Use its last width, because the chart will return with the same width.
    this._width = scale.width() || this._width;
    const first = initialVisibleRange(barCount, this._width);
    const range = first && wanted ? shifted(wanted, barCount - 1) : first;
    if (range) this.moveTo(range);
    else if (barCount > 0 && this._width > 0) quietly(() => scale.fitContent());
    this._isUnfitted = !range;
    this._wanted = wanted;
  }

  /**
   * Returns the visible range relative to the newest bar, because the same bars can have other positions in a new
   * chart.
   */
  rangeFrom(newest: number): Range | null {
    if (this._isUnfitted) return this._wanted;
    const { range } = this;
    return range && newest > 0 ? shifted(range, -newest) : null;
  }

  /**
   * Keeps the same candles in view while `write` changes the series. The chart library itself would keep the distance
   * to the end of the time scale, so the view would jump when the empty bars at the end change.
   */
  keepDuring(write: () => void): void {
    const range = this.range;
    const anchor = range && this._candles.dataByIndex(Math.floor(range.to), MismatchDirection.NearestLeft)?.time;
    const before = anchor ? this._positionOf(anchor as number) : null;
    write();
    if (!range || before === null) return;
    const moved = (this._positionOf(anchor as number) ?? before) - before;
    const wanted = { from: range.from + moved, to: range.to + moved };
    const { from, to } = this.range ?? wanted;
    const isMoved = Math.abs(from - wanted.from) + Math.abs(to - wanted.to) > ROUNDING;
    // If the chart library has just drawn `_next`, `write` may have moved the view since, so set the range again.
    if (isMoved || this._next) this.moveTo(wanted);
  }

  /**
   * Adapts the visible range to a new width of the chart. The chart library would keep all the empty space at the right
   * edge, which could fill most of a narrow chart. `newest` is the position of the newest bar.
   */
  resized(newest: number, margin: number): void {
    const scale = this._chart.timeScale();
    const [before, width] = [this._width, scale.width()];
    if (width <= 0 || width === before) return;
    this._width = width;
    // If `fit` couldn't set the first visible range, call it again with the current number of bars.
    if (this._isUnfitted && newest > 0) {
      this.fit(newest + 1, this._wanted);
      return;
    }
    const { range } = this;
    if (!range || before === 0) return;
    // `_next` is a visible range that was set but isn't drawn yet. Until it is drawn, `barSpacing` is outdated. So
    // calculate the width of a bar from `_next` and the old width of the chart (`before`).
    const perBar = this._next ? before / barsIn(this._next) : scale.options().barSpacing;
    const room = range.to - newest;
    const isSeen = room > margin && room < before / perBar;
    const to = isSeen ? newest + Math.max(margin, (room * width) / before) : range.to;
    if (isSeen || this._next) this.moveTo({ from: to - width / perBar + 1, to });
  }

  /**
   * Returns the position of the candle with this time. If this candle was removed, returns the position of a candle next
   * to it. The nearest position of the time scale would be wrong then, because it can be an empty bar in the future.
   */
  private _positionOf(seconds: number): number | null {
    const scale = this._chart.timeScale();
    const nearest = scale.timeToIndex(kitTime(seconds), true);
    const candle = nearest === null ? null : this._candles.dataByIndex(nearest, MismatchDirection.NearestLeft);
    return candle ? scale.timeToIndex(candle.time) : nearest;
  }
}

const shifted = ({ from, to }: Range, by: number): Range => ({ from: from + by, to: to + by });
const barsIn = ({ from, to }: Range) => to - from + 1;
