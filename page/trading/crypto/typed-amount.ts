import type { NumberRules } from "../../ui";
import { withoutDust } from "./decimal-text";

type Unit = "usd" | "coin";

/** Returns the rules for a typed amount. An amount in USD has two decimals at most. */
export const amountRules = (unit: Unit): NumberRules => ({ min: 0, ...(unit === "usd" && { decimals: 2 }) });

/**
 * Returns the rules for the typed part of a position that is to be closed. `available` is the number of coins that can
 * be closed.
 */
export const partRules = (unit: Unit, available: number, price: number | null): NumberRules => ({
  ...amountRules(unit),
  max: unit === "coin" ? withoutDust(available) : price ? Number((available * price).toFixed(2)) : undefined,
});
