import type { RefObject } from "react";
import { shallow } from "zustand/shallow";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { createStore } from "../../state/storage/create-store";
import type { Candle } from "../../state/types";

/**
 * How much history an indicator needs for its newest value: at least `bars` bars, and also all bars since the time
 * `since`, in seconds. A field that isn't set requires nothing.
 */
export interface Reach {
  readonly bars?: number;
  readonly since?: number;
}

/**
 * Tells if the chart has all bars that an indicator needs. "coming": older bars are being loaded. "none": older bars
 * don't exist, or are too many to load unless the user scrolls back.
 */
export type Wholeness = "whole" | "coming" | "none";

/** At most this many bars are loaded for the indicators. Further bars are loaded only when the user scrolls back. */
const MOST_UNASKED = 12_000;
/** The least and the most bars that a chart loads first. With more, a chart would open noticeably later. */
const [LEAST_FIRST, MOST_FIRST] = [500, 1000];

/**
 * Knows how much history a chart's indicators need. Each indicator calls `need` to learn if its bars are loaded. Values
 * that depend on missing bars must not be shown, because they would change when the user scrolls back.
 */
export class BarNeeds {
  /** The indicators that lack bars, by the names that were passed to `need`. */
  readonly lacking = createStore<Readonly<Record<string, Exclude<Wholeness, "whole">>>>(() => ({}));
  /** The loader of the chart's bars sets the fields `timeframe`, `historyStart`, `neverRests` and `onNeed`. */
  timeframe = "";
  /** The source has no bars before this time. */
  historyStart = Number.NEGATIVE_INFINITY;
  /** True if the market never closes, so the number of bars between two times is known. */
  neverRests = false;
  onNeed: (() => void) | null = null;
  private readonly _reaches = new Map<string, { name: string; reach: Reach }>();

  constructor(private readonly _barsRef: RefObject<readonly Candle[]>) {}

  /** True if the chart contains the source's oldest bar. Becomes false again when the chart drops its older bars. */
  get exhausted(): boolean {
    return (this._barsRef.current[0]?.time ?? Number.POSITIVE_INFINITY) <= this.historyStart;
  }

  /**
   * Stores how much history an indicator needs (`reach`), and returns whether the chart has that history. When the
   * indicator is removed, pass null as `reach`. If another indicator on the chart can have the same `name`, also pass
   * an `id`.
   */
  readonly need = (name: string, reach: Reach | null, id = name): Wholeness => {
    if (reach) this._reaches.set(id, { name, reach });
    else this._reaches.delete(id);
    const lacking: Record<string, Exclude<Wholeness, "whole">> = {};
    // While a chart is empty, it shows other messages, so don't report any indicator as incomplete.
    for (const told of this._barsRef.current.length > 0 ? this._reaches.values() : []) {
      const answer = this._wholenessOf(told.reach);
      if (answer !== "whole") lacking[told.name] = answer;
    }
    if (!shallow(lacking, this.lacking.getState())) this.lacking.setState(lacking, true);
    this.onNeed?.();
    return reach ? this._wholenessOf(reach) : "whole";
  };

  /** Returns how many bars the chart loads first: enough to draw its indicators at once, but at most `MOST_FIRST`. */
  get firstCount(): number {
    const counts = [...this._reaches.values()].map(({ reach: { bars = 0 } }) => bars);
    return Math.min(MOST_FIRST, Math.max(LEAST_FIRST, ...counts));
  }

  /**
   * Returns how many older bars to load at most. The number is calculated as if the market were always open. If the
   * market closes at times, fewer bars may already reach back far enough.
   */
  get wanted(): number {
    const coming = [...this._reaches.values()].filter(({ reach }) => this._wholenessOf(reach) === "coming");
    const lack = Math.max(0, ...coming.map(({ reach }) => this._lackOf(reach)));
    return Math.min(lack, MOST_UNASKED - this._barsRef.current.length);
  }

  private _wholenessOf(reach: Reach): Wholeness {
    const { length } = this._barsRef.current;
    const lack = this._lackOf(reach);
    if (lack <= 0) return "whole";
    const isTooMuch = length >= MOST_UNASKED || (this.neverRests && length + lack > MOST_UNASKED);
    return this.exhausted || isTooMuch ? "none" : "coming";
  }

  private _lackOf({ bars = 0, since = Number.POSITIVE_INFINITY }: Reach): number {
    const { length, 0: first } = this._barsRef.current;
    // If the source has no older bars, an average lacks nothing, because it can be calculated from fewer bars. But a
    // value that needs all trades since a certain time, such as the start of the week, still lacks the earlier bars.
    const count = this.exhausted ? 0 : bars - length;
    return first ? Math.max(count, Math.ceil((first.time - since) / timeframeSeconds(this.timeframe))) : count;
  }
}
