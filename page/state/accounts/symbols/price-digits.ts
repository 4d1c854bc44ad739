import { digitsOfPrice } from "../../../ui/format";
import { isCryptoConnectionId } from "./crypto-catalogue";
import { instrumentOf } from "./instrument";
import { notePrices, shownDecimals } from "./shown-decimals";
import { knownSymbolRecord, symbolTerms } from "./symbol-records";

/** All exchanges and other public sources share this id. Their prices hardly differ, and panels switch between them. */
const PUBLIC = "";

export const notePublicPrices = (symbol: string, ...prices: readonly number[]): void =>
  notePrices(PUBLIC, instrumentOf(symbol).own, ...prices);

/**
 * Returns the number of decimals for all prices of a market, even for calculated ones. Null and exchanges use the
 * public price. Until enough public prices have arrived, `price` counts, too.
 */
export function priceDigits(symbol: string, connectionId: string | null, price = 0): number {
  if (connectionId !== null && !isCryptoConnectionId(connectionId))
    return symbolTerms(knownSymbolRecord(connectionId, symbol), symbol, connectionId).digits;
  const { own, digits } = instrumentOf(symbol);
  const { isSure, decimals } = shownDecimals(PUBLIC, own);
  return isSure ? decimals : Math.max(decimals, digitsOfPrice(price, digits));
}
