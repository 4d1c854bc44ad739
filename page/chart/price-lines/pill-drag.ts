import type { PriceLine } from "../price-line";

export interface PillDragChart {
  /** Returns the price at a y coordinate of the chart, or null if there is none. */
  priceAt(y: number): number | null | undefined;
  yOf(price: number): number | null;
  digits(): number;
  /** Returns the line's current data. Updates can replace the `PriceLine` object during a drag, so don't keep it. */
  lineOf(id: string): PriceLine | undefined;
  onDraggingChange(dragging: boolean): void;
  /** Redraws the chart in the next frame. `PriceLinePills` then calls `PillDrag.deliver`. */
  requestFrame(): void;
}

/** The pointer that presses or drags a pill. `y` is its distance from the top of the chart, in px. */
export interface PillPress {
  pointerId: number;
  y: number;
}

interface Drag {
  id: string;
  press: PillPress;
  /**
   * The distance from the line to the pointer at the start of the drag, in px. The line keeps this distance, because a
   * pill can be above or below its line, and the line must not jump to the pointer.
   */
  grip: number;
  y: number | null;
  startPrice: number;
  lastPrice: number | null;
  pending: number | null;
}

/** A smaller move doesn't count as a drag, because the pointer often moves a little during a click. */
const SLACK_PX = 3;

/**
 * Handles dragging of pills. Only one pill of a chart can be dragged at a time, and a second finger has no effect on
 * it.
 */
export class PillDrag {
  private _drag: Drag | null = null;

  constructor(private readonly _chart: PillDragChart) {}

  get id(): string | null {
    return this._drag?.id ?? null;
  }

  /** The y coordinate of the dragged line. Null before the first move. */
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

  /** Passes the newest price to the line's `onDrag`. Call this once per frame. */
  deliver(): void {
    if (this._drag) this._deliver(this._drag);
  }

  /**
   * Ends the drag and calls the line's `onDragEnd`. Several events can end a drag, and only the first one has an
   * effect.
   */
  end(pointerId: number): void {
    if (this._drag?.press.pointerId !== pointerId) return;
    const drag = this._take() as Drag;
    this._deliver(drag);
    const { id, lastPrice, startPrice } = drag;
    if (lastPrice !== null && lastPrice !== startPrice) this._chart.lineOf(id)?.onDragEnd?.(lastPrice);
    this._chart.onDraggingChange(false);
  }

  /** Ends the drag and returns the line to its old price, without calling `onDragEnd`, so no order is changed. */
  giveBack(pointerId: number): void {
    const drag = this._drag;
    if (drag?.press.pointerId !== pointerId) return;
    // Report the start price to `onDrag` only if the drag may already have reported another price.
    drag.pending = drag.lastPrice === null ? null : drag.startPrice;
    this._deliver(drag);
    this.cancel();
  }

  /**
   * Ends the drag without calling `onDragEnd`, so no order is changed. Call this when the line or the chart no longer
   * exists.
   */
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
