import type { Tick } from "../../../src/page-api/types";
import { isPushHeld } from "../../state/accounts/account-figures";
import { type MtPosition, quoteKey, ticketKey, wholeOfRest } from "../../state/accounts/mt-position";
import type { PositionsByAccount } from "../../state/accounts/mt-positions";
import type { BidAsk } from "../../state/prices/ticks-normalize";
import { steadyNow } from "../../state/when";

/** How much a position's profit changes with the price, calculated from two successive lists of positions. */
interface Learned {
  /** The change of the profit per unit of price. NaN until known. */
  factor: number;
  /** The price change from which `factor` was calculated. */
  move: number;
  price: number;
  profit: number;
  volume: number | null;
}

/** The open positions of all accounts. A tick is only stored; the rows get the new prices when `priced` is called. */
export class PositionBook {
  rows: readonly MtPosition[] = [];
  private _told: PositionsByAccount = new Map();
  private readonly _quotes = new Map<string, BidAsk & { at: number }>();
  private readonly _learned = new Map<string, Learned>();
  /** The place of each position's row in the table. A row keeps its place, so that its buttons don't move. */
  private readonly _places = new Map<string, number>();
  private _nextPlace = 0;
  private _shown = new Map<string, MtPosition>();
  private _held: ReadonlySet<string> = new Set();

  take(told: PositionsByAccount): void {
    this._told = told;
    const former = this.rows;
    this.rows = [...told.values()].flatMap(({ rows }) => rows);
    const seen = this._learn(former);
    for (const key of this._learned.keys()) if (!seen.has(key)) this._learned.delete(key);
  }

  /** Stores a tick's prices if its account has a position with this symbol. Returns true if the prices were stored. */
  takeTick({ connection_id, symbol, bid, ask }: Tick): boolean {
    if (!(bid > 0 && ask > 0)) return false;
    const key = quoteKey(connection_id, symbol);
    if (!this._held.has(key)) return false;
    this._quotes.set(key, { bid, ask, at: steadyNow() });
    return true;
  }

  /** Returns the rows with the newest prices. An unchanged row stays the same object, so it isn't rendered again. */
  priced(): MtPosition[] {
    const last = this._shown;
    this._shown = new Map();
    return this.rows
      .map((row, at) => {
        const key = row.ticket === null ? `${row.connectionId}#${at}` : ticketKey(row.connectionId, row.ticket);
        const next = this._priced(row, key);
        const before = last.get(key);
        const shown = before && isSameRow(before, next) ? before : next;
        this._shown.set(key, shown);
        return { shown, place: this._places.get(key) ?? Number.POSITIVE_INFINITY };
      })
      .sort((a, b) => (a.place === b.place ? 0 : a.place - b.place))
      .map(({ shown }) => shown);
  }

  private _priced(row: MtPosition, key: string): MtPosition {
    const quote = row.symbol && this._quotes.get(quoteKey(row.connectionId, row.symbol));
    if (!quote || row.ticket === null || row.currentPrice === null) return row;
    // Ignore a tick that is much older than the account's last list of positions, for example after the computer slept.
    if (!isPushHeld(quote.at, this._told.get(row.connectionId)?.receivedAt ?? 0)) return row;
    const currentPrice = row.type === "sell" ? quote.ask : quote.bid;
    const factor = this._learned.get(key)?.factor ?? Number.NaN;
    const isKnown = Number.isFinite(factor) && row.profit !== null;
    const profit = isKnown ? (row.profit as number) + factor * (currentPrice - row.currentPrice) : row.profit;
    return { ...row, currentPrice, profit };
  }

  /**
   * Gives each new position a fixed place in the table, and calculates how much each position's profit changes with the
   * price. Returns the keys of all positions with a ticket.
   */
  private _learn(former: readonly MtPosition[]): Set<string> {
    const seen = new Set<string>();
    this._held = new Set(this.rows.map(({ connectionId, symbol }) => quoteKey(connectionId, symbol ?? "")));
    // Delete the prices of symbols without positions. They would be outdated when the user opens a new position.
    for (const key of this._quotes.keys()) if (!this._held.has(key)) this._quotes.delete(key);
    for (const row of this.rows) {
      const { connectionId, ticket, openPrice, currentPrice, profit, volume } = row;
      if (ticket === null) continue;
      const key = ticketKey(connectionId, ticket);
      seen.add(key);
      if (!this._places.has(key)) this._places.set(key, this._placeOfWhole(row, former) ?? this._nextPlace++);
      if (openPrice === null || currentPrice === null || profit === null) continue;
      const last = this._learned.get(key);
      this._learned.set(key, {
        ...learnedFactor(last, currentPrice, profit, volume),
        price: currentPrice,
        profit,
        volume,
      });
    }
    return seen;
  }

  /**
   * Returns the place of the whole position if the row is the rest of a partly closed one, so that the rest stays
   * there. Otherwise returns undefined.
   */
  private _placeOfWhole(row: MtPosition, former: readonly MtPosition[]): number | undefined {
    const whole = wholeOfRest(row, former, this.rows);
    return whole?.ticket ? this._places.get(ticketKey(whole.connectionId, whole.ticket)) : undefined;
  }
}

function learnedFactor(
  last: Learned | undefined,
  price: number,
  profit: number,
  volume: number | null,
): Pick<Learned, "factor" | "move"> {
  // After a partial close, the profit changes less with the price, so the old factor no longer applies.
  if (!last || last.volume !== volume) return { factor: Number.NaN, move: 0 };
  const move = Math.abs(price - last.price);
  // Profits are rounded to cents, so a small price change gives an inaccurate factor. Keep that of the largest change.
  if (move <= Math.max(1e-9, Math.abs(price) * 1e-6, last.move)) return last;
  return { factor: (profit - last.profit) / (price - last.price), move };
}

const isSameRow = (a: MtPosition, b: MtPosition) =>
  (Object.keys(a) as (keyof MtPosition)[]).every((field) => a[field] === b[field]);
