import type { Tick } from "../../../src/page-api/types";
import { isPushHeld } from "../../state/accounts/account-figures";
import { type MtPosition, quoteKey, ticketKey } from "../../state/accounts/mt-position";
import type { PositionsByAccount } from "../../state/accounts/mt-positions";
import type { BidAsk } from "../../state/prices/ticks-normalize";
import { steadyNow } from "../../state/when";

/** What two snapshots of a position told: how much its profit changes for each unit of price. */
interface Learned {
  /** NaN until known. */
  factor: number;
  /** The move of the price that told it. */
  move: number;
  price: number;
  profit: number;
  volume: number | null;
}

/** The open positions of all accounts, priced by the newest ticks. Ticks only write into a map. */
export class PositionBook {
  rows: readonly MtPosition[] = [];
  private _told: PositionsByAccount = new Map();
  private readonly _quotes = new Map<string, BidAsk & { at: number }>();
  private readonly _learned = new Map<string, Learned>();
  /** Keeps every row in its place: sources list the accounts in changing order, and buttons must not wander. */
  private readonly _places = new Map<string, number>();
  private _nextPlace = 0;
  private _shown = new Map<string, MtPosition>();
  private _held: ReadonlySet<string> = new Set();

  take(told: PositionsByAccount): void {
    this._told = told;
    this.rows = [...told.values()].flatMap(({ rows }) => rows);
    const seen = this._learn();
    for (const key of this._learned.keys()) if (!seen.has(key)) this._learned.delete(key);
  }

  /** Answers whether a position in the list is worth another amount now. */
  takeTick({ connection_id, symbol, bid, ask }: Tick): boolean {
    if (!(bid > 0 && ask > 0)) return false;
    const key = quoteKey(connection_id, symbol);
    if (!this._held.has(key)) return false;
    this._quotes.set(key, { bid, ask, at: steadyNow() });
    return true;
  }

  /** The rows as they stand now. A row that shows the same as before is the same record. */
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
    // The computer slept through the last prices before the weekend, or the account's ticks don't come through.
    if (!isPushHeld(quote.at, this._told.get(row.connectionId)?.toldAt ?? 0)) return row;
    const currentPrice = row.type === "sell" ? quote.ask : quote.bid;
    const factor = this._learned.get(key)?.factor ?? Number.NaN;
    const isKnown = Number.isFinite(factor) && row.profit !== null;
    const profit = isKnown ? (row.profit as number) + factor * (currentPrice - row.currentPrice) : row.profit;
    return { ...row, currentPrice, profit };
  }

  /** Answers the keys of all positions in the list. */
  private _learn(): Set<string> {
    const seen = new Set<string>();
    this._held = new Set(this.rows.map(({ connectionId, symbol }) => quoteKey(connectionId, symbol ?? "")));
    // Nobody may follow its prices any more: when a position is opened there again, the last one is an old one.
    for (const key of this._quotes.keys()) if (!this._held.has(key)) this._quotes.delete(key);
    for (const { connectionId, ticket, openPrice, currentPrice, profit, volume } of this.rows) {
      if (ticket === null) continue;
      const key = ticketKey(connectionId, ticket);
      seen.add(key);
      if (!this._places.has(key)) this._places.set(key, this._nextPlace++);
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
}

function learnedFactor(
  last: Learned | undefined,
  price: number,
  profit: number,
  volume: number | null,
): Pick<Learned, "factor" | "move"> {
  // After a partial close the profit fell without any move of the price.
  if (!last || last.volume !== volume) return { factor: Number.NaN, move: 0 };
  const move = Math.abs(price - last.price);
  // Profits come in whole cents: the larger the move, the less these falsify.
  if (move <= Math.max(1e-9, Math.abs(price) * 1e-6, last.move)) return last;
  return { factor: (profit - last.profit) / (price - last.price), move };
}

const isSameRow = (a: MtPosition, b: MtPosition) =>
  (Object.keys(a) as (keyof MtPosition)[]).every((field) => a[field] === b[field]);
