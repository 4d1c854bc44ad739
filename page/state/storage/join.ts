import { isRecord } from "../../../src/page-api/is-record";

/**
 * The three-way join of a user's work. `base` is what both sides had when they last agreed. What was added there stays,
 * what was deleted here goes, what was changed here wins.
 */
export function joinLists<T>(
  base: readonly T[],
  ours: readonly T[],
  theirs: readonly T[],
  idOf: (entry: T) => string,
  /** Of an entry that was changed on both sides. */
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
  // Put in another order here: what is new there comes last.
  const places = new Map(ours.map((entry, at) => [idOf(entry), at]));
  const placeOf = (entry: T) => places.get(idOf(entry)) ?? ours.length;
  return joined.sort((a, b) => placeOf(a) - placeOf(b));
}

/**
 * The same for a value of any kind. Records are joined key by key, so many levels deep; below that a record is one
 * thing, since half of one and half of another would be neither; but what only the other side has ever known stays.
 */
export function joinValues(base: unknown, ours: unknown, theirs: unknown, levels = Number.POSITIVE_INFINITY): unknown {
  if (isSame(ours, base)) return theirs;
  if (isSame(theirs, base)) return ours;
  // A list that was cleared may have left its record: what the other side added to it stays all the same.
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

/** As JSON: the order of a record's keys says nothing, and a key without a value is none. */
export function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a))
    return Array.isArray(b) && a.length === b.length && a.every((entry, at) => isSame(entry, b[at]));
  if (!isRecord(a) || !isRecord(b)) return false;
  return [...Object.keys(a), ...Object.keys(b)].every((key) => isSame(own(a, key), own(b, key)));
}

/** Whether `whole` says all that `part` says, and perhaps more. */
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
