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
