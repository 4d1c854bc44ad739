/** A venue's number, which may come as a text; NaN for anything else. */
export function numberOf(value: unknown): number {
  if (typeof value === "number") return value;
  return typeof value === "string" && value.trim() !== "" ? Number(value) : Number.NaN;
}

const LATEST_DATE_MS = 8_640_000_000_000_000;

/** A time in ms that a date can hold. */
export const isValidSourceTime = (ts: number): boolean => Number.isSafeInteger(ts) && ts > 0 && ts <= LATEST_DATE_MS;
