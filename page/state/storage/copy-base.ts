import { isRecord } from "../../../src/page-api/is-record";
import { flushPersistedStores } from "./create-store";
import { readJson, writeText } from "./local-storage";
import type { ServerCopy } from "./server-copies";

/**
 * To be called when the sync of a copy begins. On a machine that never saw the server's copy the value of this moment is
 * what all later changes are told apart from, also after a restart.
 */
export function openBase<T>(source: ServerCopy<T>): T | undefined {
  const known = readBase(source);
  if (known !== undefined) return known;
  const first = source.read();
  writeBase(source, first);
  return first;
}

/** The local value at the time when all of it was at the server. */
export function readBase<T>({ name, read, isStored }: ServerCopy<T>): T | undefined {
  const record = readJson(markOf(name));
  if (!isRecord(record) || isStored?.() === false) return undefined;
  if ("base" in record) return record.base as T;
  return record.unsaved === true ? (withoutUnsaved(read(), record.parts) as T) : undefined;
}

/** The value itself must be stored first: what is in the base and not in the value counts as deleted. */
export function writeBase<T>({ name }: ServerCopy<T>, base: T): void {
  if (flushPersistedStores()) writeText(markOf(name), JSON.stringify({ base }));
}

const markOf = (name: string) => `terminal.user-mark.${name}` as const;

/** Earlier versions noted only that something had not been uploaded, of the settings also which ones. */
function withoutUnsaved(value: unknown, parts: unknown): unknown {
  if (!isRecord(value)) return [];
  const unsaved = Array.isArray(parts) ? parts : [];
  return Object.fromEntries(Object.entries(value).filter(([key]) => !unsaved.includes(key)));
}
