/** Decimals of prices in panels that hear nothing from a broker. */
export function panelPriceDigits(symbol: string): number {
  if (symbol.includes("JPY")) return 3;
  return /^(XAU|BTC|ETH)/.test(symbol) ? 2 : 4;
}

/** As many as tell two prices apart that lie so far from each other. */
export const digitsOfStep = (step: number): number => (step >= 1 ? 0 : step >= 0.1 ? 1 : step >= 0.01 ? 2 : 4);
