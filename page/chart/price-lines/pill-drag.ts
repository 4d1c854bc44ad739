import type { PriceLine } from "../price-line";

export interface PillDragChart {
  /** The price at a height in the chart, null where the chart knows none. */
  priceAt(y: number): number | null | undefined;
  yOf(price: number): number | null;
  digits(): number;
  /** The line as it is now: it is made anew while it is dragged. */
  lineOf(id: string): PriceLine | undefined;
  onDraggingChange(dragging: boolean): void;
  /** Has `deliver` called in the next frame. */
  requestFrame(): void;
}

/** A pointer as it was pressed, in the chart's height. */
export interface PillPress {
  pointerId: number;
  y: number;
}

interface Drag {
  id: string;
  press: PillPress;
  /** How far from its level the pill was taken: pills with close prices move aside, and the level must not jump. */
  grip: number;
  y: number | null;
  startPrice: number;
  lastPrice: number | null;
  pending: number | null;
}

/** A hand that only clicks trembles by less than this, and must not move a stop by it. */
const SLACK_PX = 3;

/** The one drag that a chart's pills can have at a time. A second finger neither takes it over nor ends it. */
export class PillDrag {
  private _drag: Drag | null = null;

  constructor(private readonly _chart: PillDragChart) {}

  get id(): string | null {
    return this._drag?.id ?? null;
  }

  /** Where the pointer holds the level; null before it moved. */
  get y(): number | null {
    return this._drag?.y ?? null;
  }

  start({ id, price }: PriceLine, press: PillPress): void {
    if (this._drag) return;
    window.addEventListener("keydown", this._onKey, true);
    const grip = press.y - (this._chart.yOf(price) ?? press.y);
    this._drag = { id, press, grip, y: null, startPrice: price, lastPrice: null, pending: null };
    this._chart.onDraggingChange(true);
  }

  move({ pointerId, y }: PillPress): void {
    const drag = this._drag;
    if (drag?.press.pointerId !== pointerId) return;
    if (drag.y === null && Math.abs(y - drag.press.y) < SLACK_PX) return;
    drag.y = y - drag.grip;
    this._chart.requestFrame();
    const price = this._chart.priceAt(drag.y);
    if (!price || !Number.isFinite(price) || price <= 0) return;
    const rounded = Number(price.toFixed(this._chart.digits()));
    if (rounded <= 0) return;
    drag.lastPrice = rounded;
    drag.pending = rounded;
  }

  /** Tells the line where it is, once per frame. */
  deliver(): void {
    if (this._drag) this._deliver(this._drag);
  }

  /** Several events can end one drag, and letting go of the pointer raises another: only the first one counts. */
  end(pointerId: number): void {
    if (this._drag?.press.pointerId !== pointerId) return;
    const drag = this._take() as Drag;
    this._deliver(drag);
    const { id, lastPrice, startPrice } = drag;
    if (lastPrice !== null && lastPrice !== startPrice) this._chart.lineOf(id)?.onDragEnd?.(lastPrice);
    this._chart.onDraggingChange(false);
  }

  /** Let go where no price is, or broken off: the level is where it was, and nothing is sent. */
  giveBack(pointerId: number): void {
    const drag = this._drag;
    if (drag?.press.pointerId !== pointerId) return;
    // Only what has been told elsewhere must be taken back.
    drag.pending = drag.lastPrice === null ? null : drag.startPrice;
    this._deliver(drag);
    this.cancel();
  }

  /** Nothing is sent: the line or the chart has gone. */
  cancel(): void {
    if (this._take()) this._chart.onDraggingChange(false);
  }

  private readonly _onKey = (event: KeyboardEvent): void => {
    if (event.key !== "Escape" || !this._drag) return;
    event.stopPropagation();
    this.giveBack(this._drag.press.pointerId);
  };

  private _take(): Drag | null {
    window.removeEventListener("keydown", this._onKey, true);
    const drag = this._drag;
    this._drag = null;
    return drag;
  }

  private _deliver(drag: Drag): void {
    const price = drag.pending;
    drag.pending = null;
    if (price !== null) this._chart.lineOf(drag.id)?.onDrag?.(price);
  }
}
