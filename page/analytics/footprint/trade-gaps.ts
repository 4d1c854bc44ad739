import type { MarketTrade } from "../../feeds/streams/trades";
import { steadyNow } from "../../state/when";

/** A period in whole seconds, because sources give the same trade different milliseconds. `to` isn't included. */
export interface Seconds {
  from: number;
  to: number;
}

/** Recorded trades. From `from` until `to`, no trade is missing. Outside of that period, trades may be missing. */
export interface TradeRecords extends Seconds {
  trades: readonly MarketTrade[];
  /** True if older trades can be requested. */
  goesOn: boolean;
}

/** A period for which trades are missing. `to` is Infinity while the period hasn't ended. */
export interface TradeGap extends Seconds {
  /**
   * The trades of this period that did arrive live. The trades that are loaded later to fill the gap contain them
   * again, so they must not be counted twice.
   */
  liveTrades: MarketTrade[];
  /** When to request the missing trades, in ms by `steadyNow`. Infinity if no further request is useful. */
  askAt: number;
  /** True if the next request comes so late that the server or exchange will have all trades of the gap by then. */
  isLate: boolean;
  pages: number;
}

/** The pause before the first request for missing trades, so that the answer overlaps with the new live trades. */
const FIRST_ASK_MS = 1000;
/** Some sources record new trades only once a minute, so missing trades are requested again after this time. */
const LATE_MS = 65_000;
/** The interval between requests for recorded trades while there is no live stream. */
const ALONE_MS = 10_000;
/** The most pages of recorded trades to load for one gap. They cover several hours of a busy market. */
const MOST_PAGES = 12;
/** If the stream breaks so often that there are more gaps, the two oldest are merged. */
const MOST_GAPS = 100;

/**
 * Keeps track of the periods for which trades are missing. New trades come from the live stream. Older trades have been
 * recorded by the server or the exchange, and are loaded later. Where both overlap, they are compared, so that no trade
 * counts twice.
 */
export class TradeGaps {
  /** The oldest gap comes first. */
  private readonly _gaps: TradeGap[];
  /** The live trades of the newest second. */
  private _newest: MarketTrade[] = [];
  /** Recorded trades have been loaded up to this second, which isn't included. So live trades before it are ignored. */
  private _recordedUntil = 0;

  /** Trades from before `since` (in Unix seconds) are never requested. */
  constructor(since: number) {
    const unknown = { liveTrades: [], isLate: true, pages: 0 };
    this._gaps = [{ ...unknown, from: 0, to: since, askAt: Number.POSITIVE_INFINITY }, lasting(since, [])];
  }

  /**
   * Starts a gap at the last live trade. Call when the stream opens, breaks or falls silent, because trades can be
   * lost.
   */
  open(): void {
    const [newest] = this._newest;
    const last = this._gaps.at(-1);
    if (!newest || last?.to === Number.POSITIVE_INFINITY) return;
    const from = Math.max(secondOf(newest), this._recordedUntil);
    if (last && last.to > from) {
      // The stream broke again in the same second in which it had come back. Extend the last gap, because a new gap
      // would load the trades of this second twice.
      Object.assign(last, { to: Number.POSITIVE_INFINITY, isLate: false, askAt: steadyNow() + FIRST_ASK_MS });
      return;
    }
    this._gaps.push(lasting(from, from > secondOf(newest) ? [] : [...this._newest]));
    const [oldest, next] = this._gaps;
    if (oldest && next && this._gaps.length > MOST_GAPS) this._gaps.splice(0, 2, { ...oldest, to: next.to });
  }

  /** Registers a live trade. Returns false if the trade was already loaded, so that no trade counts twice. */
  hear(trade: MarketTrade): boolean {
    const second = secondOf(trade);
    if (second < this._recordedUntil) return false;
    const gap = this._gaps.at(-1);
    if (gap?.to === Number.POSITIVE_INFINITY) {
      gap.to = Math.max(gap.from, second) + 1;
      gap.askAt = steadyNow() + FIRST_ASK_MS;
    }
    if (gap && second < gap.to) gap.liveTrades.push(trade);
    if (this._newest[0] && secondOf(this._newest[0]) !== second) this._newest = [];
    this._newest.push(trade);
    return true;
  }

  /** Returns the gaps whose trades should be requested now, the newest gap first. */
  due(): TradeGap[] {
    const now = steadyNow();
    return this._gaps.filter(({ askAt }) => askAt <= now).reverse();
  }

  /**
   * Fills the part of a gap that `records` covers. Returns the trades that were missing, and as `rest` the older part
   * of the gap that must still be requested. `rest` is null if there is nothing more to request.
   */
  fill(gap: TradeGap, records: TradeRecords): { trades: MarketTrade[]; rest: TradeGap | null } {
    const place = this._gaps.indexOf(gap);
    if (place < 0) return { trades: [], rest: null };
    const isTold = records.from < records.to;
    const from = isTold ? Math.min(Math.max(records.from, gap.from), gap.to) : gap.from;
    const isWithin = (trade: MarketTrade) => secondOf(trade) >= from && secondOf(trade) < gap.to;
    const liveTrades = gap.liveTrades.filter(isWithin);
    const { unheard, known } = compare(records.trades.filter(isWithin), liveTrades);
    // The newest second of the records may be incomplete, so it usually doesn't count. But if it is also the last
    // second of the gap, it is complete in two cases, and the whole gap is filled:
    // - The records contain all live trades of the gap, and at least one of these is from the last second.
    // - The gap is old (`isLate`), so all of its trades have been recorded by now.
    const knowsHeard = known === liveTrades.length && liveTrades.some((trade) => secondOf(trade) === gap.to - 1);
    const isCaughtUp = knowsHeard || (gap.isLate && records.to === gap.to - 1);
    const reached = isCaughtUp ? gap.to : Math.min(records.to, gap.to);
    const to = isTold ? Math.max(from, reached) : gap.from;
    this._recordedUntil = Math.max(this._recordedUntil, to);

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

  /**
   * Returns the period from a bar's first missing second to its last one, or null if no trades are missing. A gap that
   * hasn't ended yet counts only if the bar has no earlier gap. The returned `to` is then Infinity.
   */
  missingIn(bar: Seconds): Seconds | null {
    let [first, last] = [Number.POSITIVE_INFINITY, 0];
    for (const { from, to } of this._gaps) {
      if (from >= bar.to || to <= bar.from || (last > 0 && to === Number.POSITIVE_INFINITY)) continue;
      [first, last] = [Math.min(first, from), to];
    }
    return last > 0 ? { from: first, to: last } : null;
  }
}

const lasting = (from: number, liveTrades: MarketTrade[]): TradeGap => ({
  from,
  to: Number.POSITIVE_INFINITY,
  liveTrades,
  askAt: steadyNow() + FIRST_ASK_MS,
  isLate: false,
  pages: 0,
});

/**
 * Returns when to request the trades of a gap again. Some trades are recorded late, so request them once more after a
 * minute, and again as long as each request closes a part of the gap.
 */
function nextAsk({ to, isLate }: TradeGap, hasGotOn: boolean): Pick<TradeGap, "askAt" | "isLate"> {
  if (to === Number.POSITIVE_INFINITY) return { askAt: steadyNow() + ALONE_MS, isLate };
  return { askAt: isLate && !hasGotOn ? Number.POSITIVE_INFINITY : steadyNow() + LATE_MS, isLate: true };
}

const secondOf = ({ ts }: MarketTrade) => Math.floor(ts / 1000);
const keyOf = (trade: MarketTrade) => `${secondOf(trade)}:${trade.price}:${trade.size}:${trade.side}`;

/**
 * Returns the recorded trades that are missing among the live ones (`unheard`), and the number of the others. Each live
 * trade matches only one recorded trade, because one order often causes several equal trades.
 */
function compare(recorded: readonly MarketTrade[], liveTrades: readonly MarketTrade[]) {
  const left = new Map<string, number>();
  for (const trade of liveTrades) left.set(keyOf(trade), (left.get(keyOf(trade)) ?? 0) + 1);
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
