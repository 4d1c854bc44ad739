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
 * Returns the number of decimals with which to show prices of this symbol, even calculated ones. For an exchange, or if
 * `connectionId` is null, the public prices decide. Until enough of them have arrived, the result has at least as many
 * decimals as `price` needs.
 */
export function priceDigits(symbol: string, connectionId: string | null, price = 0): number {
  if (connectionId !== null && !isCryptoConnectionId(connectionId))
    return symbolTerms(knownSymbolRecord(connectionId, symbol), symbol, connectionId).digits;
  const { own, digits } = instrumentOf(symbol);
  const { isSure, decimals } = shownDecimals(PUBLIC, own);
  return isSure ? decimals : Math.max(decimals, digitsOfPrice(price, digits));
}
