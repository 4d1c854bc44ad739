import { finiteOrNull } from "../numbers";
import type { MtDeal } from "../types";
import type { MtPosition } from "./mt-position";

/** A closed trade, or an open position valued at its current price. */
type ShownTrade = Pick<MtPosition, "type" | "volume" | "openPrice" | "currentPrice" | "profit">;

/** For each symbol: the amount in the account's currency that one lot gains or loses if the price moves by 1.0. */
export type MoveValues = ReadonlyMap<string, number>;

/**
 * `moveValueOf` divides a trade's profit by its price move. Both are rounded, so the result would be inaccurate for a
 * price move below `LEAST_MOVE` (a share of the price), or for a profit or loss below `LEAST_PROFIT` (in the account's
 * currency).
 */
const LEAST_MOVE = 0.0005;
const LEAST_PROFIT = 1;
/**
 * Replaces `LEAST_PROFIT` if the profit is a whole number. The profit may then be in yen, which has no decimals, so
 * rounding to whole yen changes a small profit too much.
 */
const LEAST_WHOLE_PROFIT = 100;

/**
 * Returns what one lot gains if the price moves by 1.0, calculated from the trade's profit. Null if the result would be
 * too inaccurate.
 */
function moveValueOf({ type, volume, openPrice, currentPrice, profit }: ShownTrade): number | null {
  if (!volume || !openPrice || !currentPrice || !profit) return null;
  if (Math.abs(profit) < (Number.isInteger(profit) ? LEAST_WHOLE_PROFIT : LEAST_PROFIT)) return null;
  const move = type === "sell" ? openPrice - currentPrice : currentPrice - openPrice;
  const value = profit / move / volume;
  return Math.abs(move) >= LEAST_MOVE * openPrice && value > 0 ? value : null;
}

/**
 * Returns `known` with a new value for each symbol that has an open position: what one lot gains if the price moves by
 * 1.0. The values stay valid after the positions are closed.
 */
export function withShownMoves(known: MoveValues, rows: readonly MtPosition[]): MoveValues {
  const shown = rows.flatMap((row) => {
    const value = moveValueOf(row);
    return value === null || row.symbol === null
      ? []
      : [{ symbol: row.symbol, value, size: Math.abs(row.profit ?? 0) }];
  });
  if (shown.length === 0) return known;
  // If a symbol has several positions, use the one with the largest profit or loss, because rounding changes it the
  // least. Sort it last, because the last entry for a symbol replaces the earlier ones in the map.
  shown.sort((a, b) => a.size - b.size);
  return new Map([...known, ...shown.map(({ symbol, value }) => [symbol, value] as const)]);
}

const OPENS = 0;
const CLOSES = 1;

/**
 * Returns what one lot gains if the price moves by 1.0, calculated from the last closed trade of the symbol. Deals
 * don't say which position they belong to. So a trade is used only if the account held nothing of the symbol before and
 * after it. `deals` must contain all deals from its oldest one until now, newest first.
 */
export function moveValueOfDeals(symbol: string, deals: readonly MtDeal[], held: readonly MtPosition[]): number | null {
  let lots = held.reduce((sum, row) => sum + (row.symbol === symbol ? (row.volume ?? Number.NaN) : 0), 0);
  let value: number | null = null;
  let end: MtDeal | null = null;
  for (const deal of deals) {
    if (deal.symbol !== symbol) continue;
    if (lots === 0) end = deal.entry === CLOSES ? deal : null;
    const before = deal.entry === CLOSES ? lots + Number(deal.volume) : lots - Number(deal.volume);
    lots = Number(before.toFixed(8));
    // Give up if a deal is missing, or if a deal has closed a position and opened the opposite one.
    if (!(lots >= 0) || (deal.entry !== OPENS && deal.entry !== CLOSES)) return null;
    if (deal.entry !== OPENS) continue;
    // The loop goes back in time, so `end` is a later deal that closed everything, with no other opening deal in
    // between. If the account also held nothing before this deal, `end` has closed exactly what this deal opened.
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
