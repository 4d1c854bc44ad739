import { instrumentOf } from "../state/accounts/symbols/instrument";

/**
 * Returns the coin as the symbol's exchange names it: XRP for XRPUSD, 1000BONK for 1000BONKUSDT. For an index or
 * another symbol without a coin, returns the terminal's name for the symbol: NAS100 for USTEC.
 */
export function tradedCoinOf(symbol: string): string {
  const { coin, own } = instrumentOf(symbol);
  return coin ?? own;
}

/** Matches the number in 1000BONKUSDT. Some exchanges trade cheap coins only in units of 1000 coins or more. */
const BY_THE_THOUSAND = /^10{3,}(?=[A-Z])/i;

/** Returns the symbol or pair of the single coin: BONKUSDT for 1000BONKUSDT. */
export const singleOf = (symbol: string): string => symbol.replace(BY_THE_THOUSAND, "");

/** Returns false for currencies, metals and indices. True doesn't mean that any exchange trades the coin. */
export function isCoin(symbol: string): boolean {
  const { coin, kind } = instrumentOf(symbol);
  return coin !== null && (kind === null || kind === "coin");
}

/** Returns the name under which the server records the symbol's market data: BTCUSD for BTCUSD.m. */
export const recordedNameOf = (symbol: string): string => singleOf(instrumentOf(symbol).own);

/** Returns the coin's name without a multiplier, as most sources of data use it: BONK for 1000BONKUSDT. */
export const requestCoinOf = (symbol: string): string => singleOf(tradedCoinOf(symbol));

/** Returns how many coins the symbol's price is for: 1000 for 1000BONKUSDT, and 1 for most other symbols. */
export const coinsPerUnit = (symbol: string): number => Number(BY_THE_THOUSAND.exec(tradedCoinOf(symbol))?.[0] ?? 1);

/**
 * Requests data about the symbol's coin. If the source doesn't know 1000BONK, requests BONK instead. `isUnknown`
 * returns true for an error that means "unknown coin".
 */
export async function askByCoin<T>(
  symbol: string,
  ask: (coin: string, coinsPerUnit: number) => Promise<T>,
  isUnknown: (error: unknown) => boolean,
): Promise<T> {
  const coins = coinsPerUnit(symbol);
  try {
    return await ask(tradedCoinOf(symbol), 1);
  } catch (error) {
    if (coins === 1 || !isUnknown(error)) throw error;
    return ask(requestCoinOf(symbol), coins);
  }
}
