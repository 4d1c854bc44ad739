import type { CryptoPosition } from "../../../state/server/crypto-types";
import { closeTerms } from "../acts/close-position";
import { freeOf } from "../positions/free-coins";
import { partRules } from "../typed-amount";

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
  const free = freeOf(exchange, position);
  const { max = 0 } = partRules(unit, free, price);
  const typed = Number(text);
  if (!(typed > 0 && typed <= max)) return null;
  // The largest amount in USD is rounded to cents, so converted into coins, it could be more than there are.
  const coins = typed === max ? free : unit === "coin" ? typed : typed / (price ?? 0);
  const terms = closeTerms(position, { exchange, menge: String(coins) });
  return terms.ok ? terms.body.size : null;
}
