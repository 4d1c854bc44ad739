/** Some brokers write EUR/USD, or names in small letters. */
export const plainName = (symbol: string): string => symbol.toUpperCase().replace("/", "");

/** The name without what a broker appends: EURUSD.pro and EUR/USD.m give EURUSD. EUR alone would be any of its pairs. */
export function symbolRoot(name: string): string {
  return /^[A-Z0-9]*/.exec(plainName(name))?.[0] ?? "";
}
