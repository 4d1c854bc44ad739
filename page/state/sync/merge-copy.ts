import { isSame } from "../storage/join";
import type { ServerCopy } from "../storage/server-copies";

/** Functions of `ServerCopy` that only calculate: they change neither the local value nor the copy on the server. */
type MergeRules<T> = Pick<ServerCopy<T>, "accept" | "join" | "isEmpty" | "forUpload" | "withUnknown">;

/**
 * An upload that the sync hasn't checked yet. The server may not have received it, or another computer's upload may
 * have replaced it.
 */
export interface SentUpload<T> {
  content: T;
  /** The local value when the upload was sent. */
  ours: T;
  /** The value that this computer and the server had in common when the upload was sent. */
  base: T;
}

interface MergeInput<T> {
  /** The server's copy, unchecked. Undefined if the server has no copy. */
  copy: unknown;
  /** The local value. */
  ours: T;
  /** The local value from when it was last in sync with the server. */
  base: T;
  /** The last upload, if the sync hasn't checked yet whether the server's copy contains it. */
  sent: SentUpload<T> | undefined;
}

export interface Upload<T> {
  content: T;
  /** `content` plus the entries of the server's copy that this version of the program can't read. */
  body: unknown;
}

interface MergedCopy<T> {
  merged: T;
  /** The valid content of the server's copy. Null if the copy is missing or damaged. */
  theirs: T | null;
  /**
   * The value that both sides last had in common. It can differ from the input's `base`, because the merge first finds
   * out whether the server has received the last upload.
   */
  base: T;
  /** What to upload. Null if the server needs nothing new. */
  upload: Upload<T> | null;
}

/** Merges the local value with the server's copy, and decides whether the result must be uploaded. */
export function mergeCopy<T>(rules: MergeRules<T>, input: MergeInput<T>): MergedCopy<T> {
  const { copy, ours, sent } = input;
  const theirs = copy === undefined ? null : rules.accept(copy);
  const isMissing = sent !== undefined && isUploadMissing(rules, sent, copy, theirs);
  const base = sent === undefined ? input.base : isMissing ? sent.base : sent.ours;
  const merged = theirs === null ? ours : rules.join(base, ours, theirs);
  const content = rules.forUpload?.(merged) ?? merged;
  // A copy that seems damaged may come from a later version of the program. So replace it only if the local value has
  // changed since the last sync.
  const isNew = copy === undefined ? !rules.isEmpty(merged) : !isSame(content, theirs ?? base);
  // If the last upload is missing, the server may still add it to its list. So upload the result even if it is the same
  // as the copy. Otherwise, an entry that the user has deleted since that upload would come back.
  const upload = isNew || isMissing ? { content, body: rules.withUnknown?.(content, copy) ?? content } : null;
  return { merged, theirs, base, upload };
}

/** Returns true if the server's copy lacks changes of the last upload. */
function isUploadMissing<T>(rules: MergeRules<T>, sent: SentUpload<T>, copy: unknown, theirs: T | null): boolean {
  if (theirs === null) return copy === undefined;
  return !isSame(rules.join(sent.base, sent.content, theirs), theirs);
}
