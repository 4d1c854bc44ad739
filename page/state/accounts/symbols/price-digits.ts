import { digitsOfPrice } from "../../../ui/format";
import { isCryptoConnectionId } from "./crypto-catalogue";
import { instrumentOf } from "./instrument";
import { notePrices, shownDecimals } from "./shown-decimals";
import { knownSymbolRecord, symbolTerms } from "./symbol-records";

/** All exchanges and other public sources share this id, so that a panel shows the same decimals for each source. */
const PUBLIC = "";

export const notePublicPrices = (symbol: string, ...prices: readonly number[]): void =>
  notePrices(PUBLIC, instrumentOf(symbol).own, ...prices);

/**
 * Returns how many decimals all prices of a market are shown with, even calculated ones. For an exchange, or if
 * `connectionId` is null, the number comes from the public prices. Until enough of them have arrived, `price` counts,
 * too.
 */
export function priceDigits(symbol: string, connectionId: string | null, price = 0): number {
  if (connectionId !== null && !isCryptoConnectionId(connectionId))
    return symbolTerms(knownSymbolRecord(connectionId, symbol), symbol, connectionId).digits;
  const { own, digits } = instrumentOf(symbol);
  const { isSure, decimals } = shownDecimals(PUBLIC, own);
  return isSure ? decimals : Math.max(decimals, digitsOfPrice(price, digits));
}
