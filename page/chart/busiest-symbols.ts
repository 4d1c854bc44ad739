const NAMED = 3;

/**
 * Returns the symbols with the most drawings or alerts, such as "XAUUSD (30), EURUSD (12)". If there are too many
 * drawings or alerts, a message names these symbols, so that the user knows on which charts to delete some.
 */
export function busiestSymbols(all: readonly { symbol: string }[]): string {
  const counts = new Map<string, number>();
  for (const { symbol } of all) counts.set(symbol, (counts.get(symbol) ?? 0) + 1);
  const busiest = [...counts].sort(([, a], [, b]) => b - a).slice(0, NAMED);
  return busiest.map(([symbol, count]) => `${symbol} (${count})`).join(", ");
}
