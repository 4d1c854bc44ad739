import type { NumberRules } from "../../ui";
import { withoutDust } from "./decimal-text";

type Unit = "usd" | "coin";

/** What may be typed as an amount; dollars have cents at the most. */
export const amountRules = (unit: Unit): NumberRules => ({ min: 0, ...(unit === "usd" && { decimals: 2 }) });

/** Of a position of which so many coins can be closed. */
export const partRules = (unit: Unit, available: number, price: number | null): NumberRules => ({
  ...amountRules(unit),
  max: unit === "coin" ? withoutDust(available) : price ? Number((available * price).toFixed(2)) : undefined,
});
