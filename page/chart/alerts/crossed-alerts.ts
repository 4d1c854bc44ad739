import type { PriceAlert } from "./alerts-store";

/** Returns the alerts of a symbol that fire when its price changes from `before` to `now`. */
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
