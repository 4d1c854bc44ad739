import type { Reach } from "../../feeds/chart-data/bar-needs";
import type { IndicatorContext } from "../../feeds/maths/study";
import { NONE, Study } from "../../feeds/maths/study";
import type { Candle } from "../../state/types";
import { findIndicatorDef, type IndicatorDefinition, type SlotOutput } from "../catalogue";
import type { IndicatorInstance } from "../indicator-store";
import { paramsOf } from "./params";

/** How many of the newest bars can still change, because the account's own bars replace those made from live prices. */
export const UNSETTLED_BARS = 3;

/** The values of one indicator for the bars of a chart. A new price changes only the newest values. */
export interface IndicatorRun {
  /** The values of each slot (a line, columns or dots). The chart reads only the values in view. */
  readonly slots: readonly { slot: string; output: SlotOutput }[];
  /** True if the values depend on the context (symbol, account and so on), so a new context requires new values. */
  readonly readsContext: boolean;
  /** How many older bars the newest values depend on. */
  readonly reach: Reach;
  /** Call after bars have changed or new ones were added. Calculates only the newest values again if that is enough. */
  follow(bars: readonly Candle[]): void;
}

export function runIndicator(
  { defId, params }: Pick<IndicatorInstance, "defId" | "params">,
  bars: readonly Candle[],
  context: IndicatorContext | null = null,
): IndicatorRun {
  const definition = findIndicatorDef(defId);
  return definition ? new Run(definition, params, bars, context) : NOTHING;
}

const NOTHING: IndicatorRun = { slots: [], readsContext: false, reach: {}, follow: () => {} };

class Run implements IndicatorRun {
  slots!: IndicatorRun["slots"];
  private _study!: Study;
  private _firstTime: number | undefined;
  private _length = 0;

  constructor(
    private readonly _definition: IndicatorDefinition,
    private readonly _params: IndicatorInstance["params"],
    bars: readonly Candle[],
    private readonly _context: IndicatorContext | null,
  ) {
    this._start(bars);
  }

  get readsContext(): boolean {
    return this._study.readsContext;
  }

  get reach(): Reach {
    return this._study.reach;
  }

  follow(bars: readonly Candle[]): void {
    const goesOn = this._length > 0 && bars.length >= this._length && bars[0]?.time === this._firstTime;
    this._study.bars = bars;
    if (!goesOn || this._study.hasOtherAnswers) this._start(bars);
    else {
      this._study.computeFrom(Math.max(0, this._length - UNSETTLED_BARS));
      this._length = bars.length;
    }
  }

  private _start(bars: readonly Candle[]): void {
    this._study = new Study(bars, this._context);
    const outputs = this._definition.compute(this._study, paramsOf(this._definition, this._params));
    this.slots = this._definition.slots.map(({ key }) => {
      const output = outputs[key] ?? NONE;
      return { slot: key, output: typeof output === "function" ? { value: output } : output };
    });
    this._study.computeFrom(0);
    this._firstTime = bars[0]?.time;
    this._length = bars.length;
  }
}
