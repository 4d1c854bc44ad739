import { FORMATION_TIMEFRAMES, type FormationEntry } from "./formation-types";

/**
 * Which patterns are drawn: "aus" (none), "alle:<timeframe>", "f:<key>" (one pattern) or "wahl:<key>|<key>" (several
 * patterns, in alphabetical order).
 */
export type FormationSelection = string;

/**
 * Returns the keys of the patterns that were selected one by one. Returns null if the selection contains no keys: for
 * "aus" (no patterns) and for "alle:…" (all patterns of a timeframe).
 */
export function parseFormationSelection(selection: FormationSelection): ReadonlySet<string> | null {
  const [, keys] = /^(?:f|wahl):(.*)$/s.exec(selection) ?? [];
  return keys === undefined ? null : new Set(keys.split("|").filter(Boolean));
}

export function buildFormationSelection(keys: Iterable<string>): FormationSelection {
  const chosen = [...new Set(keys)].filter((key) => key && !key.includes("|")).sort();
  if (chosen.length === 0) return "aus";
  return chosen.length === 1 ? `f:${chosen[0]}` : `wahl:${chosen.join("|")}`;
}

const wholeTimeframe = (selection: FormationSelection) => /^alle:(.*)$/.exec(selection)?.[1];

/** Returns a function that tells whether the selection includes a pattern. */
export function formationFilter(selection: FormationSelection) {
  const keys = parseFormationSelection(selection);
  const whole = wholeTimeframe(selection);
  return ({ formKey, timeframe }: { formKey: string; timeframe: string }): boolean =>
    keys ? keys.has(formKey) : timeframe === whole;
}

export function toggleFormationSelection(
  selection: FormationSelection,
  key: string,
  entries: readonly FormationEntry[],
): FormationSelection {
  const timeframe = wholeTimeframe(selection);
  const keys = new Set(
    parseFormationSelection(selection) ?? entries.filter(({ tf }) => tf === timeframe).map((entry) => entry.key),
  );
  if (!keys.delete(key)) keys.add(key);
  return buildFormationSelection(keys);
}

/**
 * Adapts the selection to a new list of patterns. If a selected pattern is no longer in the list, and exactly one other
 * pattern has the same type and timeframe, that pattern is selected instead. If no pattern would remain selected,
 * selects all patterns of the timeframe.
 */
export function remapFormationSelection(
  selection: FormationSelection,
  entries: readonly FormationEntry[],
): FormationSelection {
  const selected = parseFormationSelection(selection);
  if (!selected) return selection;
  const successor = (key: string) => {
    const [tf, typ] = key.split(":");
    const alike = entries.filter((entry) => entry.tf === tf && entry.typ === typ && !selected.has(entry.key));
    return alike.length === 1 ? alike[0]?.key : undefined;
  };
  const kept = [...selected].flatMap((key) =>
    entries.some((entry) => entry.key === key) ? key : (successor(key) ?? []),
  );
  if (kept.length > 0) return buildFormationSelection(kept);
  const timeframe = [...selected][0]?.split(":")[0];
  return FORMATION_TIMEFRAMES.some((known) => known === timeframe) ? `alle:${timeframe}` : "aus";
}
