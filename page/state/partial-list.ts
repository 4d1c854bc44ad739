import { finiteOrNull, roundToDigits } from "./numbers";

/** A list that says what it lacks, so that an incomplete list or sum is never shown as complete. */
export interface PartialList<T> {
  rows: readonly T[];
  /** Names what the list lacks, for example an exchange. The user sees these texts after the word "without". */
  missing: readonly string[];
}

export interface Sum {
  /** Rounded to two decimals. Null if no value is known. Exception: if the list is complete and empty, the sum is 0. */
  sum: number | null;
  missing: readonly string[];
}

/** Adds up the values that `pick` returns. A row without a value is named in `missing`. */
export function sumOf<T>(
  { rows, missing }: PartialList<T>,
  pick: (row: T) => unknown,
  nameOf: (row: T) => string,
): Sum {
  const known = rows.map((row) => finiteOrNull(pick(row)));
  const unknown = rows.filter((_, at) => known[at] === null).map(nameOf);
  const lacking = [...new Set([...missing, ...unknown])];
  if (lacking.length > 0 && unknown.length === rows.length) return { sum: null, missing: lacking };
  const sum = known.reduce<number>((all, value) => all + (value ?? 0), 0);
  // Turn -0 into 0, because views would show -0 as a loss.
  return { sum: roundToDigits(sum, 2) || 0, missing: lacking };
}

/** Returns the sum, or null if anything is missing. For views without room to say what is missing. */
export function wholeSumOf<T>(told: PartialList<T>, pick: (row: T) => unknown): number | null {
  const { sum, missing } = sumOf(told, pick, () => "?");
  return missing.length > 0 ? null : sum;
}
