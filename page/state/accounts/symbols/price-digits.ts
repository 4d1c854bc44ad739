import { digitsOfPrice } from "../../../ui/format";
import { isCryptoConnectionId } from "./crypto-catalogue";
import { instrumentOf } from "./instrument";
import { notePrices, shownDecimals } from "./shown-decimals";
import { knownSymbolRecord, symbolTerms } from "./symbol-records";

/** Used instead of a connection id for all public prices, so that a panel shows the same decimals for any exchange. */
const PUBLIC = "";

export const notePublicPrices = (symbol: string, ...prices: readonly number[]): void =>
  notePrices(PUBLIC, instrumentOf(symbol).own, ...prices);

/**
 * Returns how many decimals to show for prices of this symbol, even for calculated ones. For an exchange, or if
 * `connectionId` is null, this is the number of decimals that the public prices have. Until enough public prices have
 * arrived, the result is never too small to show `price`.
 */
export function priceDigits(symbol: string, connectionId: string | null, price = 0): number {
  if (connectionId !== null && !isCryptoConnectionId(connectionId))
    return symbolTerms(knownSymbolRecord(connectionId, symbol), symbol, connectionId).digits;
  const { own, digits } = instrumentOf(symbol);
  const { isSure, decimals } = shownDecimals(PUBLIC, own);
  return isSure ? decimals : Math.max(decimals, digitsOfPrice(price, digits));
}
