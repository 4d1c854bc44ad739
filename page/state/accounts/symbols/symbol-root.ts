/** The name without what a broker appends: EURUSD.pro and EUR/USD.m give EURUSD. EUR alone would be any of its pairs. */
export function symbolRoot(name: string): string {
  return /^[A-Z0-9]*/.exec(name.toUpperCase().replace("/", ""))?.[0] ?? "";
}
