import { MOST_DIGITS } from "../ui/decimal";

export { decimalsOf, MOST_DIGITS } from "../ui/decimal";

/** Records from bridges and the server hold whatever they hold: these keep what is usable. */
export const textOrNull = (value: unknown): string | null => (typeof value === "string" ? value : null);

export const finiteOrNull = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;

export const isPositive = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value > 0;

export const positiveOrNull = (value: unknown): number | null => (isPositive(value) ? value : null);

export const clamp = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value));

export const roundToDigits = (value: number, digits: number): number =>
  Number(value.toFixed(clamp(Math.trunc(digits), 0, MOST_DIGITS)));

/** The step of prices with so many decimals. Read from text: 10 ** -5 is not exactly 0.00001. */
export const powerOfTenth = (digits: number): number => Number(`1e-${digits}`);

/** Whether two prices lie closer together than a distance; the dust of binary fractions doesn't count. */
export const isNearer = (a: number, b: number, distance: number): boolean => Math.abs(a - b) < distance * (1 - 1e-9);
