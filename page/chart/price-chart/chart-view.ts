import { MismatchDirection } from "lightweight-charts";
import { initialVisibleRange } from "../chart-look";
import { type CandleSeries, type ChartApi, kitTime, quietly } from "../kit";

/** Positions on the time scale. */
export interface Range {
  from: number;
  to: number;
}

/** How far the newest bar may have left the right edge for the user to still count as looking at it. */
const JUST_LEFT = 1;
const ROUNDING = 1e-6;

/**
 * How many bars the view moves on when some were added: who looks at the newest bar goes on seeing it, and who looks back
 * is left in peace. `room` is what was empty behind the formerly newest bar; what exceeds the margin is used up first.
 */
export function stepsToFollow(room: number, added: number, margin: number): number {
  return room < -JUST_LEFT ? 0 : Math.max(0, added - Math.max(0, room - margin));
}

/** Which part of a chart is seen, and that it stays so whatever is written. */
export class ChartView {
  /** Set, but not drawn yet: until then the kit tells the range before it. */
  private _next: Range | null = null;
  private _width = 0;
  /** The first look waits for a width. */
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
    // The kit has asked for its frame before.
    if (!this._next)
      requestAnimationFrame(() => {
        this._next = null;
      });
    this._next = range;
  }

  /** The first look at so many bars; at the `wanted` ones, counted from the newest, where there is such a wish. */
  fit(barCount: number, wanted: Range | null = null): void {
    const scale = this._chart.timeScale();
    // Behind another tab a chart has no width, and it comes back with the one that it had.
    this._width = scale.width() || this._width;
    const first = initialVisibleRange(barCount, this._width);
    const range = first && wanted ? shifted(wanted, barCount - 1) : first;
    if (range) this.moveTo(range);
    else if (barCount > 0 && this._width > 0) quietly(() => scale.fitContent());
    this._isUnfitted = !range;
    this._wanted = wanted;
  }

  /** What is in view, counted from the newest bar: in another chart the same bars can have other positions. */
  rangeFrom(newest: number): Range | null {
    if (this._isUnfitted) return this._wanted;
    const { range } = this;
    return range && newest > 0 ? shifted(range, -newest) : null;
  }

  /**
   * Keeps the same candles in view while the series are written. The kit holds on to the end of the scale instead, and
   * that one jumps when a new bar lands behind empty slots that then go.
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
    if (Math.abs(from - wanted.from) + Math.abs(to - wanted.to) > ROUNDING) this.moveTo(wanted);
  }

  /**
   * The kit keeps the right edge when the chart changes its width, and with it the empty room: on a narrow chart little
   * else would be left. `newest` is the position of the newest bar.
   */
  resized(newest: number, margin: number): void {
    const scale = this._chart.timeScale();
    const [before, width] = [this._width, scale.width()];
    if (width <= 0 || width === before) return;
    this._width = width;
    // There may be other bars by now than when the look was asked for.
    if (this._isUnfitted && newest > 0) {
      this.fit(newest + 1, this._wanted);
      return;
    }
    const { range } = this;
    if (!range || before === 0) return;
    // What is set but not drawn was meant for the width before.
    const perBar = this._next ? before / barsIn(this._next) : scale.options().barSpacing;
    const room = range.to - newest;
    const isSeen = room > margin && room < before / perBar;
    const to = isSeen ? newest + Math.max(margin, (room * width) / before) : range.to;
    if (isSeen || this._next) this.moveTo({ from: to - width / perBar + 1, to });
  }

  private _positionOf(seconds: number): number | null {
    return this._chart.timeScale().timeToIndex(kitTime(seconds), true);
  }
}

const shifted = ({ from, to }: Range, by: number): Range => ({ from: from + by, to: to + by });
const barsIn = ({ from, to }: Range) => to - from + 1;
