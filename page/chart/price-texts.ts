import { positiveOrNull, powerOfTenth } from "../state/numbers";
import { plainDecimal } from "../ui/decimal";

const MAX_DECIMALS = 8;

/** How the chart kit is to write prices with so many decimals. */
export function priceFormatFor(precision: number): { type: "price"; precision: number; minMove: number } {
  const decimals = Math.round(Math.min(MAX_DECIMALS, Math.max(0, precision)));
  return { type: "price", precision: decimals, minMove: powerOfTenth(decimals) };
}

/** What sums of decimal fractions leave over, as a part of the price. */
const ROUNDING_REST = 1e-12;

/** The fewest decimals that show every price exactly. */
export function decimalsNeeded(values: Iterable<number>, minDecimals: number, max = MAX_DECIMALS): number {
  let decimals = minDecimals;
  for (const value of values) {
    if (!Number.isFinite(value)) continue;
    const rest = Math.abs(value) * ROUNDING_REST;
    while (decimals < max && Math.abs(Number(value.toFixed(decimals)) - value) > rest) decimals++;
  }
  return decimals;
}

/** A price that the user typed; null for nothing usable. */
export function parsePositivePrice(text: string | null | undefined): number | null {
  return positiveOrNull(Number(plainDecimal(text ?? "")));
}
