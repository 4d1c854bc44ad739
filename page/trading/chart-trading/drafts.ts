import type { CryptoPosition } from "../../state/server/crypto-types";
import { withoutDust } from "../crypto/decimal-text";
import { type HoldSide, oppositeSide } from "../crypto/orders/order-lines";

/** An order that the user is preparing on the chart. */
export type ChartOrderDraft =
  | { art: "oeffnen"; seite: HoldSide; preis: number }
  | { art: "schliessen"; preis: number; positionKey: string | null; prozent: ClosePercent };

export const CLOSE_PERCENTS = [10, 25, 50, 75, 100] as const;
export type ClosePercent = (typeof CLOSE_PERCENTS)[number];

/**
 * Returns how an order waits at `price`. Purchases above the last price are stops, and those below it are limit orders.
 * For sales, it is the other way round.
 */
export function limitOrStop(seite: HoldSide, price: number, lastPrice: number): "limit" | "stop" {
  if (!(lastPrice > 0)) return "limit";
  return (seite === "long" ? price < lastPrice : price > lastPrice) ? "limit" : "stop";
}

export function closeAmountForPercent(available: number, percent: number): number | null {
  return available > 0 && percent >= 1 && percent <= 100 ? withoutDust((available * percent) / 100) : null;
}

/** Returns the start price of a draft if the user chose no price. The draft is a limit order there. */
export const draftPrice = (seite: HoldSide, lastPrice: number): number =>
  lastPrice * (seite === "long" ? 0.995 : 1.005);

/** Returns a key for a position. With its opening time, if the exchange reports one, later positions get other keys. */
export const positionKey = ({ holdSide, symbol, cTime }: CryptoPosition): string => `${holdSide}|${symbol}|${cTime}`;

/**
 * Returns how the draft would wait. Closing a position works like an order on the opposite side. If the position is
 * unknown, the result is "limit".
 */
export function draftKindOf(
  draft: ChartOrderDraft,
  positions: readonly CryptoPosition[] | null,
  lastPrice: number,
): "limit" | "stop" {
  if (draft.art === "oeffnen") return limitOrStop(draft.seite, draft.preis, lastPrice);
  const position = positions?.find((one) => positionKey(one) === draft.positionKey);
  return position ? limitOrStop(oppositeSide(position.holdSide), draft.preis, lastPrice) : "limit";
}
