import { Confirmed } from "../../../state/server/confirmed";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { withoutDust } from "../decimal-text";
import { exchangeKey } from "../pair/account-news";
import { positionsAskedAt } from "./positions-feed";

export type Closable = Pick<CryptoPosition, "symbol" | "holdSide" | "available" | "cTime"> & { size?: number };

/** The available amount that was listed when the user closed a position, and how many coins were closed since then. */
const taken = new Confirmed<{ listed: number; closed: number }>();

const keyOf = (exchange: string, { symbol, holdSide, cTime }: Closable) =>
  [exchangeKey(exchange), symbol, holdSide, cTime].join();

/** Returns how many coins the user has closed that the exchange's list still contains, because the list is late. */
function takenOf(exchange: string, position: Closable): number {
  const last = taken.since(positionsAskedAt(exchange)).get(keyOf(exchange, position));
  return last?.listed === position.available ? last.closed : 0;
}

/** Call after a close. `position` is the position as the exchange listed it when the order was sent. */
export function noteTaken(exchange: string, position: Closable, size: number): void {
  const closed = takenOf(exchange, position) + size;
  taken.note(keyOf(exchange, position), { listed: position.available, closed });
}

/** Returns how many coins can be closed. If none seem to be left, returns the full amount, so that the user can try. */
export function freeOf(exchange: string, position: Closable): number {
  const all = withoutDust(position.available);
  const left = withoutDust(all - takenOf(exchange, position));
  return left > 0 ? left : all;
}
