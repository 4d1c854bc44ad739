import type { CryptoPosition } from "../../../state/server/crypto-types";
import type { HoldSide } from "../orders/order-lines";
import { amountToClose, type CloseRequest, positionToClose } from "./closing-order";

/** For what a chart asks of its own position. */
export { closePosition as dispatchCloseRequest } from "./close-position";

interface OwnPositions {
  exchangeId: string | null;
  exSym: string | null;
  positionen: readonly CryptoPosition[];
}

/** Which of a chart's positions is meant, and how much of it to close; null when it is none, or nobody can say how much. */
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
