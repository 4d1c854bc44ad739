import type { CryptoPosition } from "../../state/server/crypto-types";
import { withoutDust } from "../crypto/decimal-text";
import { type HoldSide, oppositeSide } from "../crypto/orders/order-lines";

/** An order that is being prepared on the chart. */
export type ChartOrderDraft =
  | { art: "oeffnen"; seite: HoldSide; preis: number }
  | { art: "schliessen"; preis: number; positionKey: string | null; prozent: ClosePercent };

export const CLOSE_PERCENTS = [10, 25, 50, 75, 100] as const;
export type ClosePercent = (typeof CLOSE_PERCENTS)[number];

/** Above the market a buy waits as a stop, below it as a limit order; a sale the other way round. */
export function limitOrStop(seite: HoldSide, price: number, lastPrice: number): "limit" | "stop" {
  if (!(lastPrice > 0)) return "limit";
  return (seite === "long" ? price < lastPrice : price > lastPrice) ? "limit" : "stop";
}

export function closeAmountForPercent(available: number, percent: number): number | null {
  return available > 0 && percent >= 1 && percent <= 100 ? withoutDust((available * percent) / 100) : null;
}

/** Where a draft begins that was given no price: on the side where it waits as a limit order. */
export const draftPrice = (seite: HoldSide, lastPrice: number): number =>
  lastPrice * (seite === "long" ? 0.995 : 1.005);

/** A later position of the same side is another one. */
export const positionKey = ({ holdSide, symbol, cTime }: CryptoPosition): string => `${holdSide}|${symbol}|${cTime}`;

/** A close waits like an order of the other side; without a position it can be no stop. */
export function draftKindOf(
  draft: ChartOrderDraft,
  positions: readonly CryptoPosition[] | null,
  lastPrice: number,
): "limit" | "stop" {
  if (draft.art === "oeffnen") return limitOrStop(draft.seite, draft.preis, lastPrice);
  const position = positions?.find((one) => positionKey(one) === draft.positionKey);
  return position ? limitOrStop(oppositeSide(position.holdSide), draft.preis, lastPrice) : "limit";
}
