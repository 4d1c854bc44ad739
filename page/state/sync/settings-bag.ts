import { isRecord } from "../../../src/page-api/is-record";
import { BROKER_CHOICES_KEY, choicesToShare, choicesWithCopyOf } from "../broker-choice";
import { bodyBytes, MAX_BODY_BYTES } from "../server/api-client";
import { defaultTextOf, rehydrateStores } from "../storage/create-store";
import { isSame, joinValues } from "../storage/join";
import { type KeptKey, travels } from "../storage/kept";
import { onWrite, parseJson, readText, storedKeys, writeText } from "../storage/local-storage";
import { registerServerCopy } from "../storage/server-copies";
import { storageOwner } from "../storage/user-storage";

export const SETTINGS_WORKSPACE = "__einstellungen";

/** The stored settings: each storage key with its unparsed string. */
export type SettingsBag = Record<string, string>;

const VALUE_MAX = 256 * 1024;
const BAG_MAX = 1024 * 1024;

export function collectSyncedSettings(): SettingsBag {
  const bag: [string, string][] = [];
  let size = 0;
  for (const key of storedKeys()) {
    const text = travels(key) ? textToShare(key) : null;
    if (text === null || text.length > VALUE_MAX) continue;
    size += text.length;
    if (size > BAG_MAX) break;
    bag.push([key, text]);
  }
  return Object.fromEntries(bag);
}

/** Stores the valid settings of another computer. Returns the keys whose value has changed. */
export function applySyncedSettings(bag: unknown): string[] {
  if (!isRecord(bag)) return [];
  return Object.entries(bag)
    .filter(([key, text]) => travels(key) && typeof text === "string" && text.length <= VALUE_MAX)
    .filter(([key, text]) => text !== readText(key) && writeText(key as KeptKey, text as string))
    .map(([key]) => key);
}

/** Removes the largest settings until the request is small enough, so that at least the others are uploaded. */
function fitForUpload(bag: SettingsBag): SettingsBag {
  let size = bodyBytes({ name: SETTINGS_WORKSPACE, config: bag, isDefault: false });
  const kept = new Map(Object.entries(bag));
  const bySize = [...kept].map((entry) => ({ key: entry[0], size: bodyBytes(entry) })).sort((a, b) => b.size - a.size);
  for (const entry of bySize) {
    if (size <= MAX_BODY_BYTES) break;
    kept.delete(entry.key);
    // `entry.size` counts `["key","text"]`, which is one byte longer than `"key":"text",` in the request.
    size -= entry.size - 1;
  }
  return Object.fromEntries(kept);
}

registerServerCopy<SettingsBag>({
  name: SETTINGS_WORKSPACE,
  read: collectSyncedSettings,
  replace: (bag) => rehydrateStores(applySyncedSettings(withOwnBrokerChoice(bag))),
  watch: (changed) =>
    onWrite((key) => {
      if (travels(key)) changed();
    }),
  accept: (copy) => (isRecord(copy) ? (copy as SettingsBag) : null),
  join: joinSettings,
  forUpload: fitForUpload,
  isEmpty: (bag) => Object.keys(bag).length === 0,
  isTakenAtSignIn: true,
});

/**
 * Merges the settings of two computers. Settings are never deleted: if one side lacks a setting, it was never changed
 * there, or it was too large to upload.
 */
export function joinSettings(base: SettingsBag, ours: SettingsBag, theirs: SettingsBag): SettingsBag {
  const both = Object.entries(theirs).filter(([key]) => Object.hasOwn(ours, key));
  const joined = both.map(([key, text]) => [key, joinTexts(base[key], defaultTextOf(key), ours[key], text)]);
  return { ...ours, ...theirs, ...Object.fromEntries(joined) };
}

/** How deep stored records are merged: the record itself, the fields of its state, and the entries of each field. */
const LEVELS = 3;

/**
 * Merges two stored JSON strings. If one side already has the merged content, returns that side's string unchanged,
 * because the same content with its fields in another order would count as a change.
 */
function joinTexts(
  base: string | undefined,
  defaults: string | undefined,
  ours: string | undefined,
  theirs: string,
): string {
  if (ours === undefined || ours === theirs) return theirs;
  const [agreed, initial, own, there] = [base, defaults, ours, theirs].map((text) => parseJson(text ?? "") ?? text);
  // Two versions of a store may use the same fields differently, so take the whole string of one side.
  if (isRecord(own) && isRecord(there) && !isSame(own.version, there.version))
    return (base ?? defaults) === ours ? theirs : ours;
  // An older version of the program may have stored these records without a field that exists now. Add such a field
  // with its default value. Otherwise, it would count as changed on this computer, and replace the other computer's
  // change.
  const [former, here] = [agreed, own].map((stored) => withDefaults(stored, initial));
  const joined = joinValues(former, here, there, LEVELS);
  if (isSame(joined, there)) return theirs;
  return isSame(joined, here) ? ours : JSON.stringify(joined);
}

/** Adds the default values of the fields that the stored record lacks. */
function withDefaults(stored: unknown, initial: unknown): unknown {
  if (!isRecord(stored) || !isRecord(initial) || !isRecord(stored.state) || !isRecord(initial.state))
    return stored ?? initial;
  return { ...stored, state: { ...initial.state, ...stored.state } };
}

function textToShare(key: string): string | null {
  const userId = storageOwner();
  return userId && key === BROKER_CHOICES_KEY ? choicesToShare(userId) : readText(key);
}

function withOwnBrokerChoice(bag: SettingsBag): SettingsBag {
  const copy: unknown = bag[BROKER_CHOICES_KEY];
  const userId = storageOwner();
  return userId && typeof copy === "string" ? { ...bag, [BROKER_CHOICES_KEY]: choicesWithCopyOf(userId, copy) } : bag;
}
