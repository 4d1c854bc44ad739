import { MOST_DIGITS } from "../ui/decimal";

export { decimalsOf, MOST_DIGITS } from "../ui/decimal";

/** Data from bridge programs and the server can have any type, so these functions return null for unusable values. */
export const textOrNull = (value: unknown): string | null => (typeof value === "string" ? value : null);

export const finiteOrNull = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;

export const isPositive = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value > 0;

export const positiveOrNull = (value: unknown): number | null => (isPositive(value) ? value : null);

export const clamp = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value));

export const roundToDigits = (value: number, digits: number): number =>
  Number(value.toFixed(clamp(Math.trunc(digits), 0, MOST_DIGITS)));

/** Returns the price step for a number of decimals. Parses a string, because 10 ** -5 isn't exactly 0.00001. */
export const powerOfTenth = (digits: number): number => Number(`1e-${digits}`);

/** Returns true if two prices are closer together than `distance`. Ignores the rounding errors of binary fractions. */
export const isNearer = (a: number, b: number, distance: number): boolean => Math.abs(a - b) < distance * (1 - 1e-9);
