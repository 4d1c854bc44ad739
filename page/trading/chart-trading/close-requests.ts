import type { CryptoPosition } from "../../state/server/crypto-types";
import type { HoldSide } from "../crypto/orders/order-lines";
import { amountToClose } from "../crypto/sending/close-order";
import type { CloseRequest } from "../maker/close-requests";

interface OwnPositions {
  exchangeId: string | null;
  exSym: string | null;
  positionen: readonly CryptoPosition[];
}

/** The position that is meant and how much of it to close; null when it isn't one of these. */
export function resolveCloseRequest(
  { exchange, symbol, holdSide, cTime, menge }: CloseRequest,
  { exchangeId, exSym, positionen }: OwnPositions,
): { holdSide: HoldSide; menge: string; cTime: CryptoPosition["cTime"] } | null {
  if (!exchangeId || exchange !== exchangeId || symbol !== exSym) return null;
  const position = positionen.find(
    (one) =>
      one.symbol === symbol &&
      one.holdSide === holdSide &&
      one.available > 0 &&
      (cTime === null || String(one.cTime) === String(cTime)),
  );
  return position ? { holdSide, menge: amountToClose(menge, position.available), cTime: position.cTime } : null;
}
