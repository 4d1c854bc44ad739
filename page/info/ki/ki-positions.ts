import { profitLoss } from "../../trading/crypto/order-rules";
import { formatProfit } from "../../ui/format";
import type { KiPosition } from "./ki-types";

/**
 * Returns the profit at `price`, which can be the current price, a stop or a target. Returns null if a value is
 * missing.
 */
export function kiUnrealizedPnl(
  { entryPreis, menge, richtung }: Pick<KiPosition, "entryPreis" | "menge" | "richtung">,
  price: number | null | undefined,
): number | null {
  return profitLoss(price ?? 0, entryPreis ?? 0, menge ?? 0, richtung);
}

export const formatSignedUsd = (value: number | null | undefined): string =>
  value == null ? "—" : `${formatProfit(value)} USD`;
