import { MOST_DIGITS, positiveOrNull, powerOfTenth } from "../state/numbers";
import { plainDecimal } from "../ui/decimal";

/** How the chart kit is to write prices with so many decimals. */
export function priceFormatFor(precision: number): { type: "price"; precision: number; minMove: number } {
  const decimals = Math.round(Math.min(MOST_DIGITS, Math.max(0, precision)));
  return { type: "price", precision: decimals, minMove: powerOfTenth(decimals) };
}

/** A price that the user typed; null for nothing usable. */
export function parsePositivePrice(text: string | null | undefined): number | null {
  return positiveOrNull(Number(plainDecimal(text ?? "")));
}
