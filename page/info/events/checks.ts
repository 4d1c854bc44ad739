import { isRecord } from "../../../src/page-api/is-record";

/**
 * Returns true if a value from outside the program has the type `T`. Several checks can be combined into the check of a
 * whole record. `Checked` then returns the record's type, so that nobody has to write the type, too.
 */
export type Check<T> = (value: unknown) => value is T;
export type Checked<C> = C extends Check<infer T> ? T : never;

/**
 * Returns a check for a record with these fields. Use `optional` for a field that may be missing, and `nullOr` for a
 * field that may be null.
 */
export function recordOf<S extends Record<string, Check<unknown>>>(fields: S) {
  const entries = Object.entries(fields);
  return (value: unknown): value is { [K in keyof S]: Checked<S[K]> } =>
    isRecord(value) && entries.every(([name, check]) => check(value[name]));
}

export const listOf =
  <T>(check: Check<T>, most = Number.POSITIVE_INFINITY): Check<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.length <= most && value.every(check);

export const oneOf =
  <const T>(...values: readonly T[]): Check<T> =>
  (value): value is T =>
    values.some((known) => known === value);

export const nullOr =
  <T>(check: Check<T>): Check<T | null> =>
  (value): value is T | null =>
    value === null || check(value);

export const optional =
  <T>(check: Check<T>): Check<T | undefined> =>
  (value): value is T | undefined =>
    value === undefined || check(value);

export const both =
  <A, B>(first: Check<A>, second: Check<B>): Check<A & B> =>
  (value): value is A & B =>
    first(value) && second(value);

export const isText: Check<string> = (value) => typeof value === "string";
export const isMaybeText = nullOr(isText);
export const isBoolean: Check<boolean> = (value) => typeof value === "boolean";
export const isFiniteNumber: Check<number> = (value): value is number => Number.isFinite(value);

/** Accepts an empty string, too. Use `filledText` if there must be a text. */
export const textUpTo =
  (most: number): Check<string> =>
  (value): value is string =>
    isText(value) && value.length <= most;

export const filledText =
  (most = Number.POSITIVE_INFINITY): Check<string> =>
  (value): value is string =>
    isText(value) && value.length <= most && value.trim() !== "";

export const wholeFrom =
  (least: number): Check<number> =>
  (value): value is number =>
    Number.isSafeInteger(value) && (value as number) >= least;

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

/**
 * Accepts only strings such as "2026-09-16T12:00:00.000Z", and only if the date exists. All of them have the same
 * format, so they can be compared as strings.
 */
export const isInstant: Check<string> = (value): value is string => {
  if (!isText(value) || !INSTANT.test(value)) return false;
  const time = Date.parse(value);
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
};
export const isMaybeInstant = nullOr(isInstant);

export function isUnique<T>(values: readonly T[]): boolean {
  return new Set(values).size === values.length;
}
