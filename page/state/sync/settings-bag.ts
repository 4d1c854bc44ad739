import { BROKER_CHOICES_KEY, choicesWithCopyOf } from "../accounts/broker-choice";
import { bodyBytes, MAX_BODY_BYTES } from "../server/api-client";
import { isRecord } from "../storage/create-store";
import { onWrite, readText, storedKeys, writeText } from "../storage/local-storage";
import { STORE_KEY, storageOwner } from "../storage/user-storage";
import { type ServerCopy, settingsStores } from "./registry";

export const SETTINGS_WORKSPACE = "__einstellungen";

/** Local-storage key -> the stored text, as it is. */
export type SettingsBag = Record<string, string>;

const VALUE_MAX = 256 * 1024;
const BAG_MAX = 1024 * 1024;

/** Values with a server copy of their own, and what concerns this machine only. */
const NOT_IN_BAG = new Set([
  "brantel-terminal-workspace-v1",
  "brantel-saved-layouts-v1",
  "brantel-drawings-v2",
  "brantel-favorites-v1",
  "brantel-broker-names-v1",
  "brantel-alerts-v1",
  "brantel-terminal-dismissed-news-events",
  "brantel-terminal-dismissed-update-versions",
  "brantel-terminal-news-display-count",
]);

export function collectSyncedSettings(): SettingsBag {
  const bag: [string, string][] = [];
  let size = 0;
  for (const key of storedKeys()) {
    const text = travels(key) ? readText(key) : null;
    if (text === null || text.length > VALUE_MAX) continue;
    size += text.length;
    if (size > BAG_MAX) break;
    bag.push([key, text]);
  }
  return Object.fromEntries(bag);
}

/** Answers the keys that it wrote. */
export function applySyncedSettings(bag: unknown): string[] {
  if (!isRecord(bag)) return [];
  return Object.entries(bag)
    .filter(([key, text]) => travels(key) && typeof text === "string" && text.length <= VALUE_MAX)
    .filter(([key, text]) => text !== readText(key) && writeText(key, text as string))
    .map(([key]) => key);
}

/** The other stores take restored values at the next start. */
export function rehydrateSyncedStores(changedKeys: readonly string[]): void {
  for (const store of settingsStores.entries) {
    if (!changedKeys.includes(store.storageKey)) continue;
    try {
      store.rehydrate();
    } catch (error) {
      console.error(`[workspace] ${store.storageKey} could not be read again:`, error);
    }
  }
}

/** Leaves the largest values out until the request fits: a bag without them is worth more than none. */
export function fitForUpload(bag: SettingsBag): SettingsBag {
  let size = bodyBytes({ name: SETTINGS_WORKSPACE, config: bag, isDefault: false });
  const kept = new Map(Object.entries(bag));
  const bySize = [...kept].map((entry) => ({ key: entry[0], size: bodyBytes(entry) })).sort((a, b) => b.size - a.size);
  for (const entry of bySize) {
    if (size <= MAX_BODY_BYTES) break;
    kept.delete(entry.key);
    // An entry of a list is written with two brackets more than one of a record, and either has a comma after it.
    size -= entry.size - 1;
  }
  return Object.fromEntries(kept);
}

export const settingsCopy: ServerCopy<SettingsBag> = {
  name: SETTINGS_WORKSPACE,
  read: collectSyncedSettings,
  replace: (bag) => rehydrateSyncedStores(applySyncedSettings(withOwnBrokerChoice(bag))),
  // Every value that travels: an older one from the server must not come back over it at a later start.
  watch: (changed) =>
    onWrite((key) => {
      if (travels(key)) changed(key, !settingsStores.entries.some((store) => store.storageKey === key));
    }),
  accept: (copy) => (isRecord(copy) ? (copy as SettingsBag) : null),
  join: (server, local, changedKeys) => ({
    ...server,
    ...Object.fromEntries(changedKeys.flatMap((key) => (local[key] === undefined ? [] : [[key, local[key]]]))),
  }),
  forUpload: fitForUpload,
  isEmpty: (bag) => Object.keys(bag).length === 0,
};

function withOwnBrokerChoice(bag: SettingsBag): SettingsBag {
  const copy: unknown = bag[BROKER_CHOICES_KEY];
  const userId = storageOwner();
  return userId && typeof copy === "string" ? { ...bag, [BROKER_CHOICES_KEY]: choicesWithCopyOf(userId, copy) } : bag;
}

const travels = (key: string) => STORE_KEY.test(key) && !NOT_IN_BAG.has(key);
