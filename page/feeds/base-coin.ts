const LONGEST = 15;

/**
 * The coin of a symbol in any written form, to compare panels whose symbols are written differently. It cuts too much
 * from some names (XRPUSD gives XR), though always the same: what is asked of a server takes `requestCoinOf`.
 */
export function baseCoinOf(symbol: string): string {
  const name = lettersAndDigits(symbol);
  return /^(.{2,15}?)(?:USDT|USDC|USD|PERP|SWAP|P)+$/.exec(name)?.[1] ?? name.slice(0, LONGEST);
}

/** The coin as the symbol's own exchange knows it: XRPUSD gives XRP, 1000BONKUSDT gives 1000BONK. */
export function tradedCoinOf(symbol: string): string {
  const name = lettersAndDigits(symbol);
  const tail = /^(.{2,15}?)(?:(?:USDT|USDC|USD)(?:PERP|SWAP|P)?|PERP|SWAP)$/;
  return tail.exec(name)?.[1] ?? name.slice(0, LONGEST);
}

/** Cheap coins are traded by the thousand at some exchanges. */
const BY_THE_THOUSAND = /^10{3,}(?=[A-Z])/i;

/** The symbol or pair of the single coin: 1000BONKUSDT gives BONKUSDT. */
export const singleOf = (symbol: string): string => symbol.replace(BY_THE_THOUSAND, "");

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

const lettersAndDigits = (symbol: string) => symbol.toUpperCase().replace(/[^A-Z0-9]/g, "");
