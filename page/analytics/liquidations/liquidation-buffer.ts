import type { LiquidationEvent } from "../../feeds/liquidations/liquidation-stream";

export const KEPT_MS = 6 * 3_600_000;
const MOST_EVENTS = 2000;
export const HOUR_MS = 3_600_000;
/**
 * If the newest liquidation is older than this, the sums of the last hour are 0 and no longer change. The 2 s after
 * that hour give the panel time to show the last change.
 */
const SETTLED_MS = HOUR_MS + 2000;

export interface BufferedLiquidation extends LiquidationEvent {
  /** Identifies the event, because two events can be equal in all other fields. */
  id: number;
}

/** Keeps the liquidations of the last hours, in the order in which they arrived. Call `read` regularly to show them. */
export class LiquidationBuffer {
  private _events: BufferedLiquidation[] = [];
  private _count = 0;
  private _hasChanged = true;

  add(event: LiquidationEvent): void {
    this._events.push({ ...event, id: ++this._count });
    // `read` also removes old events, but may not be called for days.
    if (this._events.length > 2 * MOST_EVENTS) this._events.splice(0, MOST_EVENTS);
    this._hasChanged = true;
  }

  /**
   * Returns a copy of the events, or null if the panel needn't be updated. The panel also shows sums of the last hour.
   * They can change without a new event, because old events leave that hour.
   */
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
