import { finiteOrNull, isPositive } from "../../../state/numbers";
import { wholeSumOf } from "../../../state/partial-list";
import type { CryptoPosition, CryptoPositionsReply } from "../../../state/server/crypto-types";

interface Opened {
  cTime?: CryptoPosition["cTime"] | null;
}

type Priced = Pick<CryptoPosition, "holdSide" | "size" | "markPrice" | "unrealizedPL">;

/** Returns all futures positions, or undefined if the list may be incomplete. A sum needs the complete list. */
export const allPositions = (reply: CryptoPositionsReply | null | undefined): CryptoPosition[] | undefined =>
  reply?.futures?.isIncomplete ? undefined : reply?.futures?.positions;

/**
 * Returns false if `a` and `b` were opened at different times, so that they are two positions, one after the other. Not
 * every exchange gives the opening time. If it is missing, they count as the same position.
 */
export const isOpenedWith = (a: Opened, b: Opened): boolean =>
  a.cTime == null || b.cTime == null || String(a.cTime) === String(b.cTime);

/**
 * Returns the profit or loss that the exchange reports for the position, adjusted to the newer `price` if that is
 * known. Null if the exchange doesn't report a profit or loss.
 */
export function livePositionPnl(position: Priced, price: number | null | undefined): number | null {
  const { holdSide, size, markPrice } = position;
  const told = finiteOrNull(position.unrealizedPL);
  const direction = { long: 1, short: -1 }[holdSide];
  if (told === null || !direction || !isPositive(price ?? 0) || !isPositive(markPrice) || !isPositive(size))
    return told;
  return told + ((price as number) - markPrice) * size * direction;
}

/**
 * Returns the total profit or loss of all positions, as the exchange last reported it. For positions in `symbol`, the
 * reported value is adjusted to the current `price`. Returns null if the profit or loss of any position isn't known.
 */
export function totalUnrealizedPnl(
  positions: readonly CryptoPosition[] | null | undefined,
  symbol: string,
  price: number | null | undefined,
): number | null {
  if (!positions) return null;
  const told = { rows: positions, missing: [] };
  return wholeSumOf(told, (position) => livePositionPnl(position, position.symbol === symbol ? price : null));
}

export function totalMargin(positions: readonly CryptoPosition[] | null | undefined): number | "unknown" | null {
  if (!positions) return null;
  const marginOf = ({ marginSize = -1 }: CryptoPosition) => (marginSize >= 0 ? marginSize : null);
  return wholeSumOf({ rows: positions, missing: [] }, marginOf) ?? "unknown";
}
