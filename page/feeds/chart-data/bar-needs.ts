import type { RefObject } from "react";
import { shallow } from "zustand/shallow";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { createStore } from "../../state/storage/create-store";
import type { Candle } from "../../state/types";

/** How far back it leans what is drawn at the newest bar: over so many bars, and to a time by the bars' clock. */
export interface Reach {
  readonly bars?: number;
  readonly since?: number;
}

/** "coming": older bars are asked for until it is; "none": they can't be had, or are too many to load unasked. */
export type Wholeness = "whole" | "coming" | "none";

/** More are loaded only for a user who scrolls there. */
const MOST_UNASKED = 12_000;
/** What a chart begins with. More would be felt. */
const [LEAST_FIRST, MOST_FIRST] = [500, 1000];

/**
 * What a chart's drawings need of its past. Who draws tells it and learns whether he may: made of a part of the bars, a
 * line or a level would stand at a false price until somebody scrolls back.
 */
export class BarNeeds {
  /** What can't be drawn yet, or at all, by the names that were told. */
  readonly lacking = createStore<Readonly<Record<string, Exclude<Wholeness, "whole">>>>(() => ({}));
  /** This and what follows is told by the loader. */
  timeframe = "";
  /** The source has no bars before the one of this time. */
  historyStart = Number.NEGATIVE_INFINITY;
  /** So it is known how many bars lie between two times. */
  neverRests = false;
  onNeed: (() => void) | null = null;
  private readonly _reaches = new Map<string, Reach>();

  constructor(private readonly _barsRef: RefObject<readonly Candle[]>) {}

  /** False again for a chart that has let its older bars go. */
  get exhausted(): boolean {
    return (this._barsRef.current[0]?.time ?? Number.POSITIVE_INFINITY) <= this.historyStart;
  }

  readonly need = (name: string, reach: Reach | null): Wholeness => {
    if (reach) this._reaches.set(name, reach);
    else this._reaches.delete(name);
    const lacking: Record<string, Exclude<Wholeness, "whole">> = {};
    // Of an empty chart there is more to say than that.
    for (const [told, its] of this._barsRef.current.length > 0 ? this._reaches : []) {
      const answer = this._wholenessOf(its);
      if (answer !== "whole") lacking[told] = answer;
    }
    if (!shallow(lacking, this.lacking.getState())) this.lacking.setState(lacking, true);
    this.onNeed?.();
    return reach ? this._wholenessOf(reach) : "whole";
  };

  /** With how many bars a chart begins, so that the usual averages are there at once. */
  get firstCount(): number {
    const counts = [...this._reaches.values()].map(({ bars = 0 }) => bars);
    return Math.min(MOST_FIRST, Math.max(LEAST_FIRST, ...counts));
  }

  /** How many older bars are to be asked for, at most: markets rest. */
  get wanted(): number {
    const coming = [...this._reaches.values()].filter((reach) => this._wholenessOf(reach) === "coming");
    const lack = Math.max(0, ...coming.map((reach) => this._lackOf(reach)));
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
    // All that there are is as much as an average can have. Of a week that began before them, a part stays a part.
    const count = this.exhausted ? 0 : bars - length;
    return first ? Math.max(count, Math.ceil((first.time - since) / timeframeSeconds(this.timeframe))) : count;
  }
}
