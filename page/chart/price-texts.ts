import { MOST_DIGITS, positiveOrNull, powerOfTenth } from "../state/numbers";
import { plainDecimal } from "../ui/decimal";

/** Returns the chart library's format for prices with this number of decimals. */
export function priceFormatFor(precision: number): { type: "price"; precision: number; minMove: number } {
  const decimals = Math.round(Math.min(MOST_DIGITS, Math.max(0, precision)));
  return { type: "price", precision: decimals, minMove: powerOfTenth(decimals) };
}

/** Reads a price that the user has typed. Returns null if the text isn't a positive number. */
export function parsePositivePrice(text: string | null | undefined): number | null {
  return positiveOrNull(Number(plainDecimal(text ?? "")));
}
