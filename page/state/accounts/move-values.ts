import { finiteOrNull } from "../numbers";
import type { MtDeal } from "../types";
import type { MtPosition } from "./mt-position";

/** A trade from its opening to its end, or to the present price. */
type ShownTrade = Pick<MtPosition, "type" | "volume" | "openPrice" | "currentPrice" | "profit">;

/** By symbol: what one lot wins or loses when the price moves by 1.0, in the account's currency. */
export type MoveValues = ReadonlyMap<string, number>;

/** Smaller moves and profits are mostly rounding. */
const LEAST_MOVE = 0.0005;
const LEAST_PROFIT = 1;
/** Yen have no cents. */
const LEAST_WHOLE_PROFIT = 100;

/** What the trade shows; null where that would be a guess. */
function moveValueOf({ type, volume, openPrice, currentPrice, profit }: ShownTrade): number | null {
  if (!volume || !openPrice || !currentPrice || !profit) return null;
  if (Math.abs(profit) < (Number.isInteger(profit) ? LEAST_WHOLE_PROFIT : LEAST_PROFIT)) return null;
  const move = type === "sell" ? openPrice - currentPrice : currentPrice - openPrice;
  const value = profit / move / volume;
  return Math.abs(move) >= LEAST_MOVE * openPrice && value > 0 ? value : null;
}

/** With what an account's open positions show. It holds after their end, too. */
export function withShownMoves(known: MoveValues, rows: readonly MtPosition[]): MoveValues {
  const shown = rows.flatMap((row) => {
    const value = moveValueOf(row);
    return value === null || row.symbol === null
      ? []
      : [{ symbol: row.symbol, value, size: Math.abs(row.profit ?? 0) }];
  });
  if (shown.length === 0) return known;
  // Of several of a symbol, the largest profit is rounded least.
  shown.sort((a, b) => a.size - b.size);
  return new Map([...known, ...shown.map(({ symbol, value }) => [symbol, value] as const)]);
}

const OPENS = 0;
const CLOSES = 1;

/**
 * What the last closed trade of the symbol shows. Deals don't say to which position they belong: only those count between
 * two moments at which the account held nothing of the symbol. `deals` must be all since the first of them.
 */
export function moveValueOfDeals(symbol: string, deals: readonly MtDeal[], held: readonly MtPosition[]): number | null {
  const time = (deal: MtDeal) => Number(deal.time);
  const own = deals.filter((deal) => deal.symbol === symbol);
  own.sort((a, b) => time(b) - time(a) || Number(b.ticket) - Number(a.ticket));
  let lots = held.reduce((sum, row) => sum + (row.symbol === symbol ? (row.volume ?? Number.NaN) : 0), 0);
  let value: number | null = null;
  let end: MtDeal | null = null;
  for (const deal of own) {
    if (lots === 0) end = deal.entry === CLOSES ? deal : null;
    const before = deal.entry === CLOSES ? lots + Number(deal.volume) : lots - Number(deal.volume);
    lots = Number(before.toFixed(8));
    // A deal is missing, or it is one that turned a position around.
    if (!(lots >= 0) || (deal.entry !== OPENS && deal.entry !== CLOSES)) return null;
    if (deal.entry !== OPENS) continue;
    // All that was closed since was opened by this deal alone, at once or in parts.
    if (lots === 0 && end)
      value ??= moveValueOf({
        type: deal.type === 0 ? "buy" : "sell",
        volume: finiteOrNull(end.volume),
        openPrice: finiteOrNull(deal.price),
        currentPrice: finiteOrNull(end.price),
        profit: finiteOrNull(end.profit),
      });
    end = null;
  }
  return value;
}
