import { Confirmed } from "../../../state/server/confirmed";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { withoutDust } from "../decimal-text";
import { exchangeKey } from "../pair/account-news";
import { positionsAskedAt } from "./positions-feed";

export type Closable = Pick<CryptoPosition, "symbol" | "holdSide" | "available" | "cTime"> & { size?: number };

/** The closes that the exchange's list of positions may not show yet. All amounts are in coins. */
interface Taken {
  /** For each of these closes, the amount that was available before the close. */
  before: readonly number[];
  /** The amount that is available after all of these closes. */
  left: number;
}
const taken = new Confirmed<Taken>();

const keyOf = (exchange: string, { symbol, holdSide, cTime }: Closable) =>
  [exchangeKey(exchange), symbol, holdSide, cTime].join();

/**
 * Returns the user's latest closes if the exchange's list of positions is late, and doesn't show the last close yet.
 * The list is late if it contains an amount from before one of the closes. Any other amount means that the list is up
 * to date: it shows the last close, or another trade, such as a purchase.
 */
function missingIn(exchange: string, position: Closable): Taken | undefined {
  const last = taken.since(positionsAskedAt(exchange)).get(keyOf(exchange, position));
  return last?.before.includes(withoutDust(position.available)) ? last : undefined;
}

/** Call after a close. `position` is the position as the exchange listed it when the order was sent. */
export function noteTaken(exchange: string, position: Closable, size: number): void {
  const { before, left } = missingIn(exchange, position) ?? { before: [], left: withoutDust(position.available) };
  taken.note(keyOf(exchange, position), { before: [...before, left], left: withoutDust(left - size) });
}

/** Returns how many coins can be closed. If none seem to be left, returns the full amount, so that the user can try. */
export function freeOf(exchange: string, position: Closable): number {
  const all = withoutDust(position.available);
  const left = missingIn(exchange, position)?.left ?? all;
  return left > 0 ? left : all;
}

/**
 * Returns the position without the coins that were closed just now, even if the exchange's list still contains them. Use
 * this wherever the user chooses a share of the position.
 */
export function positionNow(exchange: string, position: CryptoPosition): CryptoPosition {
  const { size, available } = position;
  const left = missingIn(exchange, position)?.left ?? 0;
  return left > 0 ? { ...position, size: withoutDust(size - available + left), available: left } : position;
}
