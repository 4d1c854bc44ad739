import type { LiquidationEvent } from "../../feeds/liquidations/liquidation-stream";

export const KEPT_MS = 6 * 3_600_000;
const MOST_EVENTS = 2000;
export const HOUR_MS = 3_600_000;
/** A little later than the newest event leaves the last hour, whose sums then fall. */
const SETTLED_MS = HOUR_MS + 2000;

export interface BufferedLiquidation extends LiquidationEvent {
  /** Two can be alike in all else. */
  id: number;
}

/** The liquidations of the last hours as they came. Whoever shows them looks once a second. */
export class LiquidationBuffer {
  private _events: BufferedLiquidation[] = [];
  private _count = 0;
  private _hasChanged = true;

  add(event: LiquidationEvent): void {
    this._events.push({ ...event, id: ++this._count });
    // Nobody may look for days.
    if (this._events.length > 2 * MOST_EVENTS) this._events.splice(0, MOST_EVENTS);
    this._hasChanged = true;
  }

  /** A copy; null while everything that could be read from it is as before. */
  read(now: number): readonly BufferedLiquidation[] | null {
    const first = this._events.findIndex(({ ts }) => ts >= now - KEPT_MS);
    const from = Math.max(first < 0 ? this._events.length : first, this._events.length - MOST_EVENTS);
    if (from > 0) this._events.splice(0, from);
    const newest = this._events.at(-1);
    if (!this._hasChanged && from <= 0 && !(newest && now - newest.ts < SETTLED_MS)) return null;
    this._hasChanged = false;
    return [...this._events];
  }
}
