import { finiteOrNull, roundToDigits } from "./numbers";

/** What was read, and what it lacks. Whoever makes one must say so: a part is never taken for the whole. */
export interface Told<T> {
  rows: readonly T[];
  /** In words that follow "without": accounts, exchanges, trades before a time. */
  missing: readonly string[];
}

export interface Sum {
  /** In whole cents; null when nobody has told the figure. */
  sum: number | null;
  missing: readonly string[];
}

/** A row without the figure is missing in the sum, by its name. */
export function sumOf<T>({ rows, missing }: Told<T>, pick: (row: T) => unknown, nameOf: (row: T) => string): Sum {
  const known = rows.map((row) => finiteOrNull(pick(row)));
  const unknown = rows.filter((_, at) => known[at] === null).map(nameOf);
  const lacking = [...new Set([...missing, ...unknown])];
  if (lacking.length > 0 && unknown.length === rows.length) return { sum: null, missing: lacking };
  const sum = known.reduce<number>((all, value) => all + (value ?? 0), 0);
  // Dust below zero would be shown as a loss.
  return { sum: roundToDigits(sum, 2) || 0, missing: lacking };
}

/** For figures without room to name what they lack: null as soon as anything is missing. */
export function wholeSumOf<T>(told: Told<T>, pick: (row: T) => unknown): number | null {
  const { sum, missing } = sumOf(told, pick, () => "?");
  return missing.length > 0 ? null : sum;
}
