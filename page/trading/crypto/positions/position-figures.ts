import { finiteOrNull, isPositive } from "../../../state/numbers";
import type { CryptoPosition, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { wholeSumOf } from "../../../state/told";

interface Opened {
  cTime?: CryptoPosition["cTime"] | null;
}

type Priced = Pick<CryptoPosition, "holdSide" | "size" | "markPrice" | "unrealizedPL">;

/** For whoever sums them up or looks for one that is gone; nothing while the list isn't known to be whole. */
export const allPositions = (reply: CryptoPositionsReply | null | undefined): CryptoPosition[] | undefined =>
  reply?.futures?.isIncomplete ? undefined : reply?.futures?.positions;

/** Another one of the same side, opened since, is another position. Not every exchange tells when that was. */
export const isOpenedWith = (a: Opened, b: Opened): boolean =>
  a.cTime == null || b.cTime == null || String(a.cTime) === String(b.cTime);

/** The exchange's own figure, moved on to a newer price. Null when the exchange gave none. */
export function livePositionPnl(position: Priced, price: number | null | undefined): number | null {
  const { holdSide, size, markPrice } = position;
  const told = finiteOrNull(position.unrealizedPL);
  const direction = { long: 1, short: -1 }[holdSide];
  if (told === null || !direction || !isPositive(price ?? 0) || !isPositive(markPrice) || !isPositive(size))
    return told;
  return told + ((price as number) - markPrice) * size * direction;
}

/** Of all positions, those of the symbol at its price. Null without a list, or when one figure is missing. */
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
