import type { CryptoPosition } from "../../../state/server/crypto-types";
import type { HoldSide } from "../orders/order-lines";
import { amountToClose, type CloseRequest, positionToClose } from "./closing-order";

export { closePosition as dispatchCloseRequest } from "./close-position";

interface OwnPositions {
  exchangeId: string | null;
  exSym: string | null;
  positionen: readonly CryptoPosition[];
}

/**
 * Returns the side and the number of coins to close. Null if the request doesn't match an open position of the chart,
 * or if its amount is invalid.
 */
export function resolveCloseRequest(
  request: CloseRequest,
  { exchangeId, exSym, positionen }: OwnPositions,
): { holdSide: HoldSide; menge: string } | null {
  const { exchange, symbol, holdSide } = request;
  const isOwn = exchangeId !== null && exchange === exchangeId && symbol === exSym;
  const position = isOwn ? positionToClose(positionen, request) : undefined;
  const menge = position ? amountToClose(request.menge, position.available) : null;
  return menge === null ? null : { holdSide, menge };
}
