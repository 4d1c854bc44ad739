import type { BarsAhead } from "../../state/accounts/account-clock";
import type { Candle } from "../../state/types";
import type { BitgetMarket } from "../market-types";

export interface IndicatorContext {
  symbol: string;
  /** How far the bars' times are ahead of UTC: in seconds, or the name of a clock with summer time. */
  barsAhead?: BarsAhead | null;
  timeframe: string;
  quelle: "bitget" | "binance" | "oanda" | null;
  marktTyp: BitgetMarket | null;
  /** The MetaTrader account that the bars come from, with the account's own name for the symbol. */
  account?: { connectionId: string; broker: string; symbol: string; isElsewhere: boolean } | null;
}

/** Returns the value of the bar with this index, or NaN if there is no such bar or value. */
export type Column = (at: number) => number;

export const NONE: Column = () => Number.NaN;

/**
 * The calculation of one indicator. It consists of columns, which have a value for each bar. The value of a bar may
 * depend only on this bar and earlier ones, and on other columns up to this bar. So the newest bar can be calculated
 * again at each new price, with exactly the same result as a complete calculation.
 */
export class Study {
  private readonly _rules: ((at: number) => void)[] = [];
  private readonly _questions: { ask: () => unknown; answer: unknown }[] = [];

  readonly high = this.price((bar) => bar.high);
  readonly low = this.price((bar) => bar.low);
  readonly close = this.price((bar) => bar.close);
  readonly volume = this.price((bar) => bar.volume ?? 0);

  /** True if the values depend on the symbol, account or timeframe, so that a new `context` requires new values. */
  readsContext = false;

  /**
   * How much history the newest values need: at least `bars` bars, and also all bars since the time `since`, in
   * seconds. `Infinity` means that the values don't depend on such a time.
   */
  readonly reach = { bars: 0, since: Number.POSITIVE_INFINITY };

  constructor(
    public bars: readonly Candle[],
    private readonly _context: IndicatorContext | null = null,
  ) {}

  get context(): IndicatorContext | null {
    this.readsContext = true;
    return this._context;
  }

  get last(): number {
    return this.bars.length - 1;
  }

  /**
   * Adds `bars` to the number of older bars that the newest values need. If an average is calculated from another
   * average, the needs of both add up.
   */
  reachBack(bars: number): void {
    this.reach.bars += bars;
  }

  /**
   * Call if the newest values depend on all trades since `time`, so that the chart loads its bars back to this time.
   * `time` is in the same time zone as the bars' times.
   */
  reachBackTo(time: number): void {
    this.reach.since = Math.min(this.reach.since, time);
  }

  /** Creates a column that stores the result of `rule` for each bar. `rule` can read its earlier results from `own`. */
  column(rule: (at: number, own: Column) => number): Column {
    let values = withRoom(this.bars.length);
    const own: Column = (at) => (at >= 0 && at < values.length ? (values[at] as number) : Number.NaN);
    this._rules.push((at) => {
      if (at >= values.length) values = withRoom(at, values);
      values[at] = rule(at, own);
    });
    return own;
  }

  /** Creates a column that reads its values from the bars each time, so nothing is stored. */
  price(rule: (bar: Candle) => number): Column {
    return (at) => {
      const bar = at < 0 ? undefined : this.bars[at];
      return bar ? rule(bar) : Number.NaN;
    };
  }

  /**
   * Returns the answer to a question on which all values depend, for example whether background data have loaded. The
   * question is asked again at each new price. If the answer has changed, all values are calculated again.
   */
  ask<T>(question: () => T): T {
    const answer = question();
    this._questions.push({ ask: question, answer });
    return answer;
  }

  get hasOtherAnswers(): boolean {
    return this._questions.some(({ ask, answer }) => !Object.is(ask(), answer));
  }

  /** Applies one rule after the other to all bars, because this is faster than applying all rules bar by bar. */
  computeFrom(first: number): void {
    const { length } = this.bars;
    for (const rule of this._rules) for (let at = first; at < length; at++) rule(at);
  }
}

/** How many spare values to keep at the end of a column, so that a new bar rarely requires copying all values. */
const ROOM = 500;

function withRoom(length: number, held: ArrayLike<number> = []): Float64Array {
  const values = new Float64Array(length + ROOM).fill(Number.NaN);
  values.set(held);
  return values;
}
