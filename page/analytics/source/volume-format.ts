import { isPositive } from "../../state/numbers";
import type { OrderflowUnit } from "./orderflow-store";

/** For the narrowest places: two digits below 100, whole numbers above. 1.2k, 250k, 0.012. */
export function formatCompact(value: number): string {
  const size = Math.abs(value);
  if (size < 0.005) return "0";
  const [unit, letter] = size >= 1e6 ? [1e6, "M"] : size >= 1e3 ? [1e3, "k"] : [1, ""];
  const scaled = size / unit;
  return `${value < 0 ? "-" : ""}${scaled >= 100 ? Math.round(scaled) : Number(scaled.toPrecision(2))}${letter}`;
}

/** An amount of coins in the unit that the user chose. */
export const formatFootprintValue = (coins: number, price: number, unit: OrderflowUnit | undefined): string =>
  unit === "usd" ? `$${formatCompact(worth(coins, price))}` : formatCompact(coins);

/** What an amount of coins is worth, with more digits: 1.2M, 12k, 870.5. */
export function formatOrderflowVolume(coins: number, price: number, unit: OrderflowUnit): string {
  const value = worth(coins, price);
  if (!Number.isFinite(value)) return "—";
  return (unit === "usd" ? "$" : "") + inLargestUnit(value);
}

function inLargestUnit(value: number): string {
  if (value >= 1e6) return `${(value / 1e6).toFixed(value >= 1e7 ? 0 : 1)}M`;
  if (value >= 1e3) return `${(value / 1e3).toFixed(value >= 1e4 ? 0 : 1)}k`;
  return String(Number(value.toFixed(value >= 1 ? 2 : 4)));
}

const worth = (coins: number, price: number) => (isPositive(price) ? coins * price : 0);
