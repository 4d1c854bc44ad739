import type { CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { withoutDust } from "../decimal-text";
import { closingOrder } from "../sending/close-order";

/** What a confirmation asks about. */
export interface AskedClose {
  position: string;
  /** The text that is sent. Without it all that can be closed when the answer is pressed. */
  quantity?: string | undefined;
}

/** Null when the exchange would take nothing of it. */
export const shareOf = (position: CryptoPosition, percent: number, rule: CryptoSymbolRule | null): string | null =>
  sizeToClose(position, withoutDust((position.available * percent) / 100), rule);

interface TypedQuantity {
  text: string;
  unit: "coin" | "usd";
  /** Null while it isn't known. */
  price: number | null;
}

/** The coins that were typed, as such or as their value; null unless they are a part of what can be closed. */
export function typedQuantity(
  { text, unit, price }: TypedQuantity,
  position: CryptoPosition,
  rule: CryptoSymbolRule | null,
): string | null {
  const coins = unit === "coin" ? Number(text) : price ? Number(text) / price : 0;
  return coins > 0 && coins <= withoutDust(position.available) ? sizeToClose(position, coins, rule) : null;
}

/** Of the very order that would leave, so that no other size is asked about. */
function sizeToClose(position: CryptoPosition, coins: number, rule: CryptoSymbolRule | null): string | null {
  const order = closingOrder(position, coins, rule);
  return order.ok ? (order.body.size ?? null) : null;
}
