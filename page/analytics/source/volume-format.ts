import { isPositive } from "../../state/numbers";
import { formatShort, formatUsdShort } from "../../ui";
import type { OrderflowUnit } from "./orderflow-store";

/** Formats an amount of coins in the unit that the user chose. */
export const formatVolume = (coins: number, price: number, unit: OrderflowUnit | undefined, digits?: number): string =>
  unit === "usd" ? formatUsdShort(isPositive(price) ? coins * price : 0, digits) : formatShort(coins, digits);
