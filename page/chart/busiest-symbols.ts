const NAMED = 3;

/** Where the most of them lie, such as "XAUUSD (30), EURUSD (12)": each is seen on its symbol's chart alone. */
export function busiestSymbols(all: readonly { symbol: string }[]): string {
  const counts = new Map<string, number>();
  for (const { symbol } of all) counts.set(symbol, (counts.get(symbol) ?? 0) + 1);
  const busiest = [...counts].sort(([, a], [, b]) => b - a).slice(0, NAMED);
  return busiest.map(([symbol, count]) => `${symbol} (${count})`).join(", ");
}
