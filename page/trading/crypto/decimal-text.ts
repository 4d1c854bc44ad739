import { isPositive } from "../../state/numbers";
import { plainDecimal, plainNumber } from "../../ui/decimal";

/**
 * Sizes and prices leave the page as decimal texts. Digits are cut on the text, since arithmetic on binary fractions can
 * come out one step too high, and an exchange refuses an order that is larger than what is there.
 */

const DECIMALS_MAX = 12;

export function truncateDecimals(text: string, decimals: number): string {
  const point = text.indexOf(".");
  if (point < 0) return text;
  return text.slice(0, decimals > 0 ? point + 1 + decimals : point);
}

/** The result of a calculation, to be cut only after this: 0.3 − 0.1 must not become 0.199. */
export const withoutDust = (value: number): number => Number(value.toFixed(10));

/** Null for what is no number above 0, or no longer is after cutting or rounding. */
export function formatDecimal(value: unknown, decimals: number, mode: "floor" | "round" = "floor"): string | null {
  const number = typeof value === "number" ? value : Number(plainDecimal(String(value ?? "")));
  if (!Number.isFinite(number) || number <= 0) return null;
  const places = clampDecimals(decimals);
  const text = mode === "round" ? rounded(number, places) : truncateDecimals(plainNumber(number), places);
  if (!(Number(text) > 0)) return null;
  return text.includes(".") ? text.replace(/\.?0+$/, "") : text;
}

/** A value that is not above 0 comes back as it is. */
export function floorToDecimals(value: number, decimals: number): number {
  if (!Number.isFinite(value) || value <= 0) return value;
  return Number(truncateDecimals(plainNumber(value), clampDecimals(decimals)));
}

export function floorToStep(value: number, step: number): number {
  if (!(value > 0 && step > 0) || !Number.isFinite(value) || !Number.isFinite(step)) return value;
  const decimals = clampDecimals(plainNumber(step).split(".")[1]?.length ?? 0);
  return floorToUnits(floorToDecimals(value, decimals), step, 10 ** decimals) ?? value;
}

/** Null when nothing is left. */
export function floorToPrecisionAndStep(value: unknown, precision: number, step: unknown): number | null {
  const text = formatDecimal(value, precision);
  if (text === null) return null;
  const size = Number(text);
  const stepSize = Number(step);
  const stepped = isPositive(stepSize) ? floorToUnits(size, stepSize, 10 ** clampDecimals(precision)) : null;
  const result = stepped ?? size;
  return result > 0 ? result : null;
}

/** Whole multiples of the step, counted in units of 1/scale; null when the step is smaller than a unit. */
function floorToUnits(value: number, step: number, scale: number): number | null {
  const units = Math.round(step * scale);
  return units > 0 ? (Math.floor(Math.round(value * scale) / units) * units) / scale : null;
}

function rounded(value: number, places: number): string {
  const units = plainNumber(Math.round(value * 10 ** places)).padStart(places + 1, "0");
  return places > 0 ? `${units.slice(0, -places)}.${units.slice(-places)}` : units;
}

function clampDecimals(decimals: number): number {
  return Math.min(DECIMALS_MAX, Math.max(0, Math.floor(decimals) || 0));
}
