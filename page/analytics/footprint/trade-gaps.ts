import type { MarketTrade } from "../../feeds/streams/trades";
import { steadyNow } from "../../state/when";

/** Whole seconds, in which sources agree; `to` is the first one behind them. */
export interface Seconds {
  from: number;
  to: number;
}

/** All trades of some seconds, and perhaps a part of those around. */
export interface TradeRecords extends Seconds {
  trades: readonly MarketTrade[];
  /** What lies before can be asked for. */
  goesOn: boolean;
}

/** A time of which trades are missing. It lasts while `to` is infinite. */
export interface TradeGap extends Seconds {
  /** Those that came live within it: the records tell of them again. */
  heard: MarketTrade[];
  /** No question is worth it before this moment of `steadyNow`; infinite when nobody can tell. */
  askAt: number;
  /** The records have had time to get whole. */
  isLate: boolean;
  pages: number;
}

/** The new line has a moment to open, and the records one to hold its first trades. */
const FIRST_ASK_MS = 1000;
/** Some records get their trades once a minute. */
const LATE_MS = 65_000;
/** Where no line opens, the records alone go on. */
const ALONE_MS = 10_000;
/** Some hours of a lively market. */
const MOST_PAGES = 12;
/** Of a line that breaks again and again the oldest become one. */
const MOST_GAPS = 100;

/**
 * Which source tells of which time: the live line since it opened, the records of what lies before. Only in the second in
 * which the two meet are their trades compared, so none counts twice, and it is known what is missing.
 */
export class TradeGaps {
  /** Ascending. */
  private readonly _gaps: TradeGap[];
  /** The live ones of the newest second. */
  private _newest: MarketTrade[] = [];
  /** The records have told of all before this second. */
  private _told = 0;

  /** Nobody asks for what lies before `since`. */
  constructor(since: number) {
    const unknown = { heard: [], isLate: true, pages: 0 };
    this._gaps = [{ ...unknown, from: 0, to: since, askAt: Number.POSITIVE_INFINITY }, lasting(since, [])];
  }

  /** The line was opened anew, or fell silent: what was traded since its last trade may be missing. */
  open(): void {
    const [newest] = this._newest;
    const last = this._gaps.at(-1);
    if (!newest || last?.to === Number.POSITIVE_INFINITY) return;
    const from = Math.max(secondOf(newest), this._told);
    if (last && last.to > from) {
      // The line broke again in the second in which it had come back: two gaps would both bring its trades.
      Object.assign(last, { to: Number.POSITIVE_INFINITY, isLate: false, askAt: steadyNow() + FIRST_ASK_MS });
      return;
    }
    this._gaps.push(lasting(from, from > secondOf(newest) ? [] : [...this._newest]));
    const [oldest, next] = this._gaps;
    if (oldest && next && this._gaps.length > MOST_GAPS) this._gaps.splice(0, 2, { ...oldest, to: next.to });
  }

  /** Takes note of a live trade. False when the records have told of it. */
  hear(trade: MarketTrade): boolean {
    const second = secondOf(trade);
    if (second < this._told) return false;
    const gap = this._gaps.at(-1);
    if (gap?.to === Number.POSITIVE_INFINITY) {
      gap.to = Math.max(gap.from, second) + 1;
      gap.askAt = steadyNow() + FIRST_ASK_MS;
    }
    if (gap && second < gap.to) gap.heard.push(trade);
    if (this._newest[0] && secondOf(this._newest[0]) !== second) this._newest = [];
    this._newest.push(trade);
    return true;
  }

  /** Those that the records should be asked about now, the newest first. */
  due(): TradeGap[] {
    const now = steadyNow();
    return this._gaps.filter(({ askAt }) => askAt <= now).reverse();
  }

  /** Answers what is new in the records of a gap, and what is left before them to be asked for. */
  fill(gap: TradeGap, records: TradeRecords): { trades: MarketTrade[]; rest: TradeGap | null } {
    const place = this._gaps.indexOf(gap);
    if (place < 0) return { trades: [], rest: null };
    const isTold = records.from < records.to;
    const from = isTold ? Math.min(Math.max(records.from, gap.from), gap.to) : gap.from;
    const isWithin = (trade: MarketTrade) => secondOf(trade) >= from && secondOf(trade) < gap.to;
    const heard = gap.heard.filter(isWithin);
    const { unheard, known } = compare(records.trades.filter(isWithin), heard);
    // Who knows the newest ones that were heard knows all before them; after a minute the last second is whole.
    const knowsHeard = known === heard.length && heard.some((trade) => secondOf(trade) === gap.to - 1);
    const isCaughtUp = knowsHeard || (gap.isLate && records.to === gap.to - 1);
    const reached = isCaughtUp ? gap.to : Math.min(records.to, gap.to);
    const to = isTold ? Math.max(from, reached) : gap.from;
    this._told = Math.max(this._told, to);

    const pages = gap.pages + 1;
    const goesOn = records.goesOn && pages < MOST_PAGES;
    const older = { ...gap, to: from, pages, askAt: goesOn ? gap.askAt : Number.POSITIVE_INFINITY };
    const newer = { ...gap, from: to, pages: 0, ...nextAsk(gap, to > gap.from) };
    const left = [older, newer].filter((seconds) => seconds.from < seconds.to);
    this._gaps.splice(place, 1, ...left);
    return {
      trades: unheard.filter((trade) => secondOf(trade) < to),
      rest: goesOn && left.includes(older) ? older : null,
    };
  }

  /** From the first to the last second that is missing of a bar; without end only where it was whole until then. */
  missingIn(bar: Seconds): Seconds | null {
    let [first, last] = [Number.POSITIVE_INFINITY, 0];
    for (const { from, to } of this._gaps) {
      if (from >= bar.to || to <= bar.from || (last > 0 && to === Number.POSITIVE_INFINITY)) continue;
      [first, last] = [Math.min(first, from), to];
    }
    return last > 0 ? { from: first, to: last } : null;
  }
}

const lasting = (from: number, heard: MarketTrade[]): TradeGap => ({
  from,
  to: Number.POSITIVE_INFINITY,
  heard,
  askAt: steadyNow() + FIRST_ASK_MS,
  isLate: false,
  pages: 0,
});

/** The records may get late what they lack: a minute later they are asked once more, and again while they get on. */
function nextAsk({ to, isLate }: TradeGap, hasGotOn: boolean): Pick<TradeGap, "askAt" | "isLate"> {
  if (to === Number.POSITIVE_INFINITY) return { askAt: steadyNow() + ALONE_MS, isLate };
  return { askAt: isLate && !hasGotOn ? Number.POSITIVE_INFINITY : steadyNow() + LATE_MS, isLate: true };
}

const secondOf = ({ ts }: MarketTrade) => Math.floor(ts / 1000);
const keyOf = (trade: MarketTrade) => `${secondOf(trade)}:${trade.price}:${trade.size}:${trade.side}`;

/** One for one, since an order often meets several of the same size. */
function compare(recorded: readonly MarketTrade[], heard: readonly MarketTrade[]) {
  const left = new Map<string, number>();
  for (const trade of heard) left.set(keyOf(trade), (left.get(keyOf(trade)) ?? 0) + 1);
  let known = 0;
  const unheard = recorded.filter((trade) => {
    const key = keyOf(trade);
    const count = left.get(key) ?? 0;
    if (count === 0) return true;
    left.set(key, count - 1);
    known++;
    return false;
  });
  return { unheard, known };
}
