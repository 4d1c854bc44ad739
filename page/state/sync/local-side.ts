import { noteUpload, openBase, readBase, writeBase } from "../storage/copy-base";
import { isSame } from "../storage/join";
import type { ServerCopy } from "../storage/server-copies";
import { steadyNow } from "../when";
import { mergeCopy, type SentUpload, type Upload } from "./merge-copy";

/**
 * If the server's settings arrive later than this after the sign-in, the user is already working, so they are applied
 * only at the next sign-in. But if this computer has no settings of this user yet, they are applied in any case.
 */
const SETTLED_MS = 30_000;

/** The local side of a synced value: the value itself, and what this computer knows about the server's copy. */
interface LocalSide<T> {
  /** Merges the server's copy into the local value. Returns what to upload, or null if the server needs nothing new. */
  merge(copy: unknown): Upload<T> | null;
  /** Call when the server has confirmed the upload that `merge` returned. */
  noteUploaded(): void;
  /** Call if the last upload won't be checked any more. The upload then counts as received. */
  endChecks(): void;
  /** Calls `changed` on every change that doesn't come from `merge`. Returns a function that ends the subscription. */
  watch(changed: () => void): () => void;
}

export function openLocalSide<T>(source: ServerCopy<T>): LocalSide<T> {
  /** Until this time, the server's changes are applied even if they change how the screen looks. */
  let appliesLookUntil = readBase(source) === undefined ? Number.POSITIVE_INFINITY : steadyNow() + SETTLED_MS;
  let base = openBase(source);
  /** The last upload. Undefined once it has been checked whether the upload has arrived at the server. */
  let sent: SentUpload<T> | undefined;
  let isReplacing = false;

  const remember = (value: T) => {
    base = value;
    writeBase(source, value);
  };
  const replace = (value: T) => {
    isReplacing = true;
    try {
      source.replace(value);
    } finally {
      isReplacing = false;
    }
  };
  return {
    merge(copy) {
      const before = source.read();
      const result = mergeCopy(source, { copy, ours: before, base, sent });
      const { merged, theirs, upload } = result;
      base = result.base;
      const isTaken = !source.isTakenAtSignIn || steadyNow() < appliesLookUntil;
      appliesLookUntil = Number.NEGATIVE_INFINITY;
      if (isTaken && !isSame(merged, before)) replace(merged);
      const ours = source.read();
      if (!upload) remember(ours);
      // If the server's changes were added to the local value, make the server's value the base before the upload. If
      // the upload then fails, these changes don't count as local ones.
      else if (isTaken && theirs !== null) remember(theirs);
      sent = upload ? { content: upload.content, ours, base } : undefined;
      return upload;
    },
    noteUploaded() {
      noteUpload(source);
      if (sent) remember(sent.ours);
    },
    endChecks() {
      sent = undefined;
    },
    watch: (changed) => source.watch(() => isReplacing || changed()),
  };
}
