import { isRecord } from "../../../src/page-api/is-record";

/**
 * Three-way merge of two lists. `base` is what both sides last agreed on. The changes of both sides are kept; where
 * they conflict, `ours` wins.
 */
export function joinLists<T>(
  base: readonly T[],
  ours: readonly T[],
  theirs: readonly T[],
  idOf: (entry: T) => string,
  /** Called for each entry that both sides changed. Returns the merged entry. Default: the entry of `ours`. */
  choose: (ours: T, theirs: T, base: T | undefined) => T = (own) => own,
): T[] {
  if (isSame(ours, base)) return [...theirs];
  if (isSame(theirs, base)) return [...ours];
  const [known, here] = [base, ours].map((list) => new Map(list.map((entry) => [idOf(entry), entry]))) as [
    Map<string, T>,
    Map<string, T>,
  ];
  const there = new Set(theirs.map(idOf));
  const isChanged = (entry: T) => !isSame(entry, known.get(idOf(entry)));
  const joined = [
    ...theirs.flatMap((entry) => {
      const own = here.get(idOf(entry));
      if (own === undefined) return known.has(idOf(entry)) ? [] : [entry];
      if (!isChanged(own)) return [entry];
      return [isChanged(entry) ? choose(own, entry, known.get(idOf(entry))) : own];
    }),
    ...ours.filter((entry) => !there.has(idOf(entry)) && isChanged(entry)),
  ];
  const [before, now] = [base.map(idOf).filter((id) => here.has(id)), ours.map(idOf).filter((id) => known.has(id))];
  if (isSame(before, now)) return joined;
  // The order of the entries in `ours` has changed since `base`, so use this new order. Put entries that only `theirs`
  // has at the end.
  const places = new Map(ours.map((entry, at) => [idOf(entry), at]));
  const placeOf = (entry: T) => places.get(idOf(entry)) ?? ours.length;
  return joined.sort((a, b) => placeOf(a) - placeOf(b));
}

/**
 * Three-way merge of two values of any type. Records are merged key by key, but only `levels` deep. A deeper record is
 * taken from `ours` as a whole, because a mixture of both records could be invalid. Exception: keys that `theirs` has
 * added since `base` are kept, so that fields of a later version of the program aren't lost.
 */
export function joinValues(base: unknown, ours: unknown, theirs: unknown, levels = Number.POSITIVE_INFINITY): unknown {
  if (isSame(ours, base)) return theirs;
  if (isSame(theirs, base)) return ours;
  // Treat a missing list as an empty list, so that entries which the other side added aren't lost.
  const [here, there] = levels === 0 ? [ours ?? [], theirs ?? []] : [ours, theirs];
  if (areNamed(here) && areNamed(there))
    return joinLists(
      areNamed(base) ? base : [],
      here,
      there,
      nameOf,
      (own, entry, former) => joinValues(former, own, entry, levels - 1) as Named,
    );
  if (!isRecord(ours) || !isRecord(theirs) || (levels <= 0 && !isRecord(base))) return ours;
  const former = isRecord(base) ? base : {};
  if (levels <= 0) {
    const added = Object.entries(theirs).filter(([key]) => !Object.hasOwn(former, key));
    return { ...Object.fromEntries(added), ...ours };
  }
  return Object.fromEntries(
    [...new Set([...Object.keys(theirs), ...Object.keys(ours)])]
      .map((key) => [key, joinValues(own(former, key), own(ours, key), own(theirs, key), levels - 1)])
      .filter(([, value]) => value !== undefined),
  );
}

/** Compares two values by content. The order of keys doesn't matter, and an undefined value equals a missing key. */
export function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a))
    return Array.isArray(b) && a.length === b.length && a.every((entry, at) => isSame(entry, b[at]));
  if (!isRecord(a) || !isRecord(b)) return false;
  return [...Object.keys(a), ...Object.keys(b)].every((key) => isSame(own(a, key), own(b, key)));
}

/** Returns true if `whole` contains everything in `part`. Lists must also have the same length. */
export function holds(whole: unknown, part: unknown): boolean {
  if (Array.isArray(part))
    return Array.isArray(whole) && whole.length === part.length && part.every((entry, at) => holds(whole[at], entry));
  if (!isRecord(part)) return Object.is(whole, part);
  return isRecord(whole) && Object.keys(part).every((key) => holds(own(whole, key), own(part, key)));
}

const own = (record: Record<string, unknown>, key: string) => (Object.hasOwn(record, key) ? record[key] : undefined);

type Named = string | { id: string };

const areNamed = (value: unknown): value is Named[] =>
  Array.isArray(value) &&
  value.every((entry) => typeof entry === "string" || (isRecord(entry) && typeof entry.id === "string"));

const nameOf = (entry: Named) => (typeof entry === "string" ? entry : entry.id);
