import type { CryptoPosition } from "../../state/server/crypto-types";
import type { CloseRequest } from "../crypto/maker/close-requests";
import type { HoldSide } from "../crypto/orders/order-lines";
import { amountToClose, positionToClose } from "../crypto/sending/close-order";

interface OwnPositions {
  exchangeId: string | null;
  exSym: string | null;
  positionen: readonly CryptoPosition[];
}

/** The position that is meant and how much of it to close; null when it isn't one of these, or nobody can say how much. */
export function resolveCloseRequest(
  request: CloseRequest,
  { exchangeId, exSym, positionen }: OwnPositions,
): { holdSide: HoldSide; menge: string; available: number; cTime: CryptoPosition["cTime"] } | null {
  const { exchange, symbol, holdSide, menge } = request;
  if (!exchangeId || exchange !== exchangeId || symbol !== exSym) return null;
  const position = positionToClose(positionen, request);
  if (!position) return null;
  const { available, cTime } = position;
  const amount = amountToClose(menge, available);
  return amount === null ? null : { holdSide, menge: amount, available, cTime };
}
