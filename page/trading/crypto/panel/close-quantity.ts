import type { CryptoPosition } from "../../../state/server/crypto-types";
import { closeTerms } from "../acts/close-position";
import { freeOf } from "../positions/free-coins";

/** The close that the user is being asked about. */
export interface AskedClose {
  position: string;
  /** The number of coins to close, rounded for the exchange. Default: all that can be closed when the user confirms. */
  quantity?: string | undefined;
}

interface TypedQuantity {
  text: string;
  unit: "coin" | "usd";
  price: number | null;
}

/** Converts typed coins or USD into the number of coins to close. Null if that number can't be closed. */
export function typedQuantity(
  exchange: string,
  position: CryptoPosition,
  { text, unit, price }: TypedQuantity,
): string | null {
  const coins = unit === "coin" ? Number(text) : price ? Number(text) / price : 0;
  if (!(coins > 0 && coins <= freeOf(exchange, position))) return null;
  const terms = closeTerms(position, { exchange, menge: String(coins) });
  return terms.ok ? terms.body.size : null;
}
