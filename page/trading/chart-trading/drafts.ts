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
 * Returns the type that an order at `price` must have. Below the last price, purchases are limit orders, and sales are
 * stops. Above the last price, it is the other way round. If the last price is unknown, returns "limit".
 */
export function limitOrStop(seite: HoldSide, price: number, lastPrice: number): "limit" | "stop" {
  if (!(lastPrice > 0)) return "limit";
  return (seite === "long" ? price < lastPrice : price > lastPrice) ? "limit" : "stop";
}

export function closeAmountForPercent(available: number, percent: number): number | null {
  return available > 0 && percent >= 1 && percent <= 100 ? withoutDust((available * percent) / 100) : null;
}

/**
 * Returns the initial price of a draft order if the user chose none. It is slightly better than the last price, so the
 * order waits as a limit order.
 */
export const draftPrice = (seite: HoldSide, lastPrice: number): number =>
  lastPrice * (seite === "long" ? 0.995 : 1.005);

/**
 * Returns a key for a position. If the exchange reports opening times, a later position of the same symbol and side has
 * another key.
 */
export const positionKey = ({ holdSide, symbol, cTime }: CryptoPosition): string => `${holdSide}|${symbol}|${cTime}`;

/**
 * Returns the type that the draft's order must have. A close works like an order on the opposite side. If the position
 * is unknown, returns "limit".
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
