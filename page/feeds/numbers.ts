import { finiteOrNull } from "../state/numbers";

/** A venue's number, which may come as a text; NaN for anything else. */
export function numberOf(value: unknown): number {
  if (typeof value === "number") return value;
  return typeof value === "string" && value.trim() !== "" ? Number(value) : Number.NaN;
}

const LATEST_DATE_MS = 8_640_000_000_000_000;

/** A time in ms that a date can hold. */
export const isValidSourceTime = (ts: number): boolean => Number.isSafeInteger(ts) && ts > 0 && ts <= LATEST_DATE_MS;

/**
 * Exchanges write numbers as texts, too. One that can't be read is missing: a record in its place may have a member named
 * `toString`, and can't even be compared with a number.
 */
export function withNumbers<T extends object>(entry: T, fields: readonly (keyof T)[]): T {
  const read = fields
    .filter((field) => entry[field] != null && typeof entry[field] !== "number")
    .map((field) => [field, finiteOrNull(numberOf(entry[field])) ?? undefined]);
  return read.length > 0 ? { ...entry, ...Object.fromEntries(read) } : entry;
}
