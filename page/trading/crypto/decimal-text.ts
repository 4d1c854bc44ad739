import { isPositive } from "../../state/numbers";
import { plainDecimal, plainNumber } from "../../ui/decimal";

/**
 * Orders contain sizes and prices as decimal strings. Extra digits are cut off in the string, because a calculation
 * with binary fractions can return a result that is one step too high. A close would then be larger than the position,
 * and the exchange would reject it.
 */

const DECIMALS_MAX = 12;

export function truncateDecimals(text: string, decimals: number): string {
  const point = text.indexOf(".");
  if (point < 0) return text;
  return text.slice(0, decimals > 0 ? point + 1 + decimals : point);
}

/** Removes the rounding error of a calculation. Call this before cutting digits: 0.3 − 0.1 must not become 0.199. */
export const withoutDust = (value: number): number => Number(value.toFixed(10));

/** Returns the number as a string, cut or rounded to `decimals`. Null if the number or the result isn't above 0. */
export function formatDecimal(value: unknown, decimals: number, mode: "floor" | "round" = "floor"): string | null {
  const number = typeof value === "number" ? value : Number(plainDecimal(String(value ?? "")));
  if (!Number.isFinite(number) || number <= 0) return null;
  const places = clampDecimals(decimals);
  const text = mode === "round" ? rounded(number, places) : truncateDecimals(plainNumber(number), places);
  if (!(Number(text) > 0)) return null;
  return text.includes(".") ? text.replace(/\.?0+$/, "") : text;
}

/** Rounds a positive value down, and returns any other value unchanged. */
export function floorToDecimals(value: number, decimals: number): number {
  if (!Number.isFinite(value) || value <= 0) return value;
  return Number(truncateDecimals(plainNumber(value), clampDecimals(decimals)));
}

export function floorToStep(value: number, step: number): number {
  if (!(value > 0 && step > 0) || !Number.isFinite(value) || !Number.isFinite(step)) return value;
  const decimals = clampDecimals(plainNumber(step).split(".")[1]?.length ?? 0);
  return floorToUnits(floorToDecimals(value, decimals), step, 10 ** decimals) ?? value;
}

/** Rounds down to `precision` decimals and to a multiple of `step`. Returns null if nothing is left. */
export function floorToPrecisionAndStep(value: unknown, precision: number, step: unknown): number | null {
  const text = formatDecimal(value, precision);
  if (text === null) return null;
  const size = Number(text);
  const stepSize = Number(step);
  const stepped = isPositive(stepSize) ? floorToUnits(size, stepSize, 10 ** clampDecimals(precision)) : null;
  const result = stepped ?? size;
  return result > 0 ? result : null;
}

/**
 * Rounds down to a multiple of `step`. Calculates in units of 1/`scale`, because whole numbers have no rounding errors.
 * Returns null if `step` is less than half a unit.
 */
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
