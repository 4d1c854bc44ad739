import { numberOf } from "../../feeds/numbers";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { plainNumber } from "../../ui";
import { withoutDust } from "../crypto/decimal-text";
import type { CloseRequest } from "../maker/close-requests";
import type { HoldSide } from "./order-lines";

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
  if (!position) return null;
  const available = withoutDust(position.available);
  const wanted = withoutDust(numberOf(menge));
  const size = wanted > 0 && wanted <= available ? wanted : available;
  return { holdSide, menge: plainNumber(size), cTime: position.cTime };
}
