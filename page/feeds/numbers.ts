import { finiteOrNull } from "../state/numbers";

/** Reads a number from an exchange's answer. The number may be sent as a string. Returns NaN for any other value. */
export function numberOf(value: unknown): number {
  if (typeof value === "number") return value;
  return typeof value === "string" && value.trim() !== "" ? Number(value) : Number.NaN;
}

const LATEST_DATE_MS = 8_640_000_000_000_000;

/** Returns true for a positive whole number of ms that a `Date` can represent. */
export const isValidSourceTime = (ts: number): boolean => Number.isSafeInteger(ts) && ts > 0 && ts <= LATEST_DATE_MS;

/**
 * Converts the given fields to numbers, because exchanges also send numbers as strings. A string or object that isn't a
 * readable number becomes undefined, so that callers never calculate with such a value.
 */
export function withNumbers<T extends object>(entry: T, fields: readonly (keyof T)[]): T {
  const read = fields
    .filter((field) => entry[field] != null && typeof entry[field] !== "number")
    .map((field) => [field, finiteOrNull(numberOf(entry[field])) ?? undefined]);
  return read.length > 0 ? { ...entry, ...Object.fromEntries(read) } : entry;
}
