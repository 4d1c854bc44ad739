import type { Connection } from "../../state/types";
import type { PriceAlert } from "./alerts-store";

/** The alerts of a symbol whose level the price has reached since the one before. */
export const crossedAlerts = (
  alerts: readonly PriceAlert[],
  symbol: string,
  before: number,
  now: number,
): PriceAlert[] =>
  alerts.filter(
    ({ active, symbol: own, price, direction }) =>
      active &&
      own === symbol &&
      (direction === "above" ? before < price && now >= price : before > price && now <= price),
  );

/** The symbols with alerts that the active account has prices for; none of the others is watched. */
export function watchedSymbols(
  alerts: readonly PriceAlert[],
  active: Connection | null,
  activeNames: ReadonlySet<string>,
): string[] {
  if (!active) return [];
  const symbols = new Set(alerts.flatMap(({ active: waits, symbol }) => (waits ? [symbol] : [])));
  return [...symbols].filter((symbol) => activeNames.has(symbol.toUpperCase()));
}
