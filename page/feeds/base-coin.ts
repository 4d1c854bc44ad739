import { instrumentOf } from "../state/accounts/symbols/instrument";

/** The coin as the symbol's own exchange knows it: XRPUSD gives XRP, 1000BONKUSDT gives 1000BONK. Else the market's name. */
export function tradedCoinOf(symbol: string): string {
  const { coin, own } = instrumentOf(symbol);
  return coin ?? own;
}

/** Cheap coins are traded by the thousand at some exchanges. */
const BY_THE_THOUSAND = /^10{3,}(?=[A-Z])/i;

/** The symbol or pair of the single coin: 1000BONKUSDT gives BONKUSDT. */
export const singleOf = (symbol: string): string => symbol.replace(BY_THE_THOUSAND, "");

/** No currency, metal or index, whose names look the same; whether an exchange trades it is another question. */
export function isCoin(symbol: string): boolean {
  const { coin, kind } = instrumentOf(symbol);
  return coin !== null && (kind === null || kind === "coin");
}

/** As the server has recorded it: BTCUSD.m is BTCUSD. */
export const recordedNameOf = (symbol: string): string => singleOf(instrumentOf(symbol).own);

/** The coin as the server and the other exchanges know it: 1000BONKUSDT gives BONK. */
export const requestCoinOf = (symbol: string): string => singleOf(tradedCoinOf(symbol));

/** How many of these coins the symbol's price buys: so many times the coin's own price is the symbol's. */
export const coinsPerUnit = (symbol: string): number => Number(BY_THE_THOUSAND.exec(tradedCoinOf(symbol))?.[0] ?? 1);

/** Asks an exchange for the symbol's coin by either of its names; `isUnknown` says that it trades none of the first. */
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
