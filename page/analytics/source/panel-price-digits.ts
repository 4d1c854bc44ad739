/** Decimals of prices in panels that hear nothing from a broker. */
export function panelPriceDigits(symbol: string): number {
  if (symbol.includes("JPY")) return 3;
  return /^(XAU|BTC|ETH)/.test(symbol) ? 2 : 4;
}
