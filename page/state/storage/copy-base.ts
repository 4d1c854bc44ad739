import { isRecord } from "../../../src/page-api/is-record";
import { clockStampOf, steadyNow, steadyTimeOf } from "../when";
import { flushPersistedStores } from "./create-store";
import { readJson, readText, writeText } from "./local-storage";
import type { ServerCopy } from "./server-copies";

/**
 * Returns the base of a server copy: the local value from when it was last in sync with the server. Later changes are
 * found by comparison with the base. If there is no base yet, the current value becomes the base. Call this function
 * when the sync of a copy begins.
 */
export function openBase<T>(source: ServerCopy<T>): T {
  const known = readBase(source);
  if (known !== undefined) return known;
  const first = source.read();
  writeBase(source, first);
  return first;
}

/** Returns the value that was last in sync with the server (the base, see `openBase`). Undefined if none is stored. */
export function readBase<T>({ name, read, isStored }: ServerCopy<T>): T | undefined {
  const record = readJson(markOf(name));
  if (!isRecord(record) || isStored?.() === false) return undefined;
  if ("base" in record) return record.base as T;
  return record.unsaved === true ? (withoutUnsaved(read(), record.parts) as T) : undefined;
}

/**
 * Writes all pending changes of the stores, and then the base (see `openBase`). In the other order, the program could
 * end between the two writes, and a new entry that is only in the base would count as deleted by the user.
 */
export function writeBase<T>({ name }: ServerCopy<T>, base: T): void {
  if (flushPersistedStores()) writeText(markOf(name), JSON.stringify({ base }));
}

/** Call after each upload of a server copy. */
export function noteUpload<T>({ name }: ServerCopy<T>): void {
  writeText(uploadMarkOf(name), String(clockStampOf(steadyNow())));
}

/** Returns how many ms ago this computer uploaded the copy, even if the program was restarted since. */
export const uploadAge = <T>({ name }: ServerCopy<T>): number =>
  steadyNow() - steadyTimeOf(Number(readText(uploadMarkOf(name))));

const markOf = (name: string) => `terminal.user-mark.${name}` as const;
const uploadMarkOf = (name: string) => `terminal.user-mark.uploaded.${name}` as const;

/**
 * Builds the base (the value that was last in sync with the server) from a record of an earlier version of the program,
 * which stored only the names of the parts that weren't uploaded yet. Returns the local value without these parts, so
 * that they count as new and are uploaded.
 */
function withoutUnsaved(value: unknown, parts: unknown): unknown {
  if (!isRecord(value)) return [];
  const unsaved = Array.isArray(parts) ? parts : [];
  return Object.fromEntries(Object.entries(value).filter(([key]) => !unsaved.includes(key)));
}
