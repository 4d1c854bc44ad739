import type { CryptoPosition } from "../../../state/server/crypto-types";
import { closeTerms } from "../acts/close-position";
import { freeOf } from "../acts/closing-order";

/** What a confirmation asks about. */
export interface AskedClose {
  position: string;
  /** The text that is sent. Without it all that can be closed when the answer is pressed. */
  quantity?: string | undefined;
}

interface TypedQuantity {
  text: string;
  unit: "coin" | "usd";
  /** Null while it isn't known. */
  price: number | null;
}

/** The coins that were typed, as such or as their value; null unless they are a part of what can be closed. */
export function typedQuantity(
  exchange: string,
  position: CryptoPosition,
  { text, unit, price }: TypedQuantity,
): string | null {
  const coins = unit === "coin" ? Number(text) : price ? Number(text) / price : 0;
  if (!(coins > 0 && coins <= freeOf(position))) return null;
  const terms = closeTerms(position, { exchange, menge: String(coins) });
  return terms.ok ? terms.body.size : null;
}
