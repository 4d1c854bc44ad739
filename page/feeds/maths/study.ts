import type { BarsAhead } from "../../state/accounts/account-clock";
import type { Candle } from "../../state/types";
import type { BitgetMarket } from "../market-types";

export interface IndicatorContext {
  symbol: string;
  /** See `useBarsAhead`. */
  barsAhead?: BarsAhead | null;
  timeframe: string;
  quelle: "bitget" | "binance" | "oanda" | null;
  marktTyp: BitgetMarket | null;
  /** Of MetaTrader, with its own name for the symbol. */
  account?: { connectionId: string; broker: string; symbol: string; isElsewhere: boolean } | null;
}

/** A value for each bar, by its index; NaN where there is none, also outside the list. */
export type Column = (at: number) => number;

export const NONE: Column = () => Number.NaN;

/**
 * The working paper of one indicator: columns of values beside a list of bars. What a column holds for a bar may lean
 * only on the bars and the columns up to that bar. So the newest bar can be computed again at each price, and gives the
 * very numbers of a whole computation, which is the same rules over all bars.
 */
export class Study {
  private readonly _rules: ((at: number) => void)[] = [];
  private readonly _questions: { ask: () => unknown; answer: unknown }[] = [];

  readonly high = this.price((bar) => bar.high);
  readonly low = this.price((bar) => bar.low);
  readonly close = this.price((bar) => bar.close);
  readonly volume = this.price((bar) => bar.volume ?? 0);

  /** Whether the values lean on the context. */
  readsContext = false;

  /** How far back the newest values lean. */
  readonly reach = { bars: 0, since: Number.POSITIVE_INFINITY };

  constructor(
    public bars: readonly Candle[],
    private readonly _context: IndicatorContext | null = null,
  ) {}

  get context(): IndicatorContext | null {
    this.readsContext = true;
    return this._context;
  }

  /** The index of the newest bar. */
  get last(): number {
    return this.bars.length - 1;
  }

  /** So many bars more, as averages are made of averages. */
  reachBack(bars: number): void {
    this.reach.bars += bars;
  }

  /** The newest values lean on what was traded since then, by the bars' clock. */
  reachBackTo(time: number): void {
    this.reach.since = Math.min(this.reach.since, time);
  }

  /** Keeps what the rule gives for each bar. The rule reads its own earlier values from `own`. */
  column(rule: (at: number, own: Column) => number): Column {
    let values = withRoom(this.bars.length);
    const own: Column = (at) => (at >= 0 && at < values.length ? (values[at] as number) : Number.NaN);
    this._rules.push((at) => {
      if (at >= values.length) values = withRoom(at, values);
      values[at] = rule(at, own);
    });
    return own;
  }

  /** What comes from the bars, without a copy of its own. */
  price(rule: (bar: Candle) => number): Column {
    return (at) => {
      const bar = at < 0 ? undefined : this.bars[at];
      return bar ? rule(bar) : Number.NaN;
    };
  }

  /**
   * An answer on which the values of all bars lean, such as data that load in the background. It is asked for again at
   * each price, and another one starts the computation anew.
   */
  ask<T>(question: () => T): T {
    const answer = question();
    this._questions.push({ ask: question, answer });
    return answer;
  }

  get hasOtherAnswers(): boolean {
    return this._questions.some(({ ask, answer }) => !Object.is(ask(), answer));
  }

  /** Column by column, so that each rule runs through its bars in one go. */
  computeFrom(first: number): void {
    const { length } = this.bars;
    for (const rule of this._rules) for (let at = first; at < length; at++) rule(at);
  }
}

/** Ahead of the bars, so that a new one rarely moves all values. */
const ROOM = 500;

function withRoom(length: number, held: ArrayLike<number> = []): Float64Array {
  const values = new Float64Array(length + ROOM).fill(Number.NaN);
  values.set(held);
  return values;
}
