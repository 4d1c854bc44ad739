import { digitsOfPrice } from "../../../ui/format";
import { isCryptoConnectionId } from "./crypto-catalogue";
import { instrumentOf } from "./instrument";
import { notePrices, shownDecimals } from "./shown-decimals";
import { knownSymbolRecord, symbolTerms } from "./symbol-records";

/** Exchanges and other public sources are one here: they hardly differ, and a panel shows now one, now another. */
const PUBLIC = "";

export const notePublicPrices = (symbol: string, ...prices: readonly number[]): void =>
  notePrices(PUBLIC, instrumentOf(symbol).own, ...prices);

/**
 * With how many decimals the prices of a market are written, wherever they stand, computed ones too. Null and an exchange
 * mean the public price; `price` only counts until enough of them were heard.
 */
export function priceDigits(symbol: string, connectionId: string | null, price = 0): number {
  if (connectionId !== null && !isCryptoConnectionId(connectionId))
    return symbolTerms(knownSymbolRecord(connectionId, symbol), symbol, connectionId).digits;
  const { own, digits } = instrumentOf(symbol);
  const { isSure, decimals } = shownDecimals(PUBLIC, own);
  return isSure ? decimals : Math.max(decimals, digitsOfPrice(price, digits));
}
