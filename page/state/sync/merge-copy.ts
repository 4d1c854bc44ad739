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
  base: T | undefined;
}

interface MergeInput<T> {
  /** The server's copy, unchecked. Undefined if the server has no copy. */
  copy: unknown;
  /** The local value. */
  ours: T;
  /** The local value from when it was last in sync with the server. */
  base: T | undefined;
  /** The last upload, if the sync hasn't checked yet whether the server's copy contains it. */
  sent: SentUpload<T> | undefined;
}

interface MergedCopy<T> {
  merged: T;
  /** The valid content of the server's copy. Null if the copy is missing or damaged. */
  theirs: T | null;
  /**
   * The value that both sides last had in common. It can differ from the input's `base`, because the merge first finds
   * out whether the server has received the last upload.
   */
  base: T | undefined;
  /**
   * What to upload. Null if the server needs nothing new. `body` is `content` plus the entries of the server's copy
   * that this version of the program can't read.
   */
  upload: { content: T; body: unknown } | null;
}

/** Merges the local value with the server's copy, and decides whether the result must be uploaded. */
export function mergeCopy<T>(rules: MergeRules<T>, input: MergeInput<T>): MergedCopy<T> {
  const { copy, ours } = input;
  const theirs = copy === undefined ? null : rules.accept(copy);
  const base = baseFor(rules, input, theirs);
  const merged = theirs === null ? ours : rules.join(base ?? ours, ours, theirs);
  const content = rules.forUpload?.(merged) ?? merged;
  // A copy that seems damaged may come from a later version of the program. So replace it only if the local value has
  // changed since the last sync.
  const hasNews = copy === undefined ? !rules.isEmpty(merged) : !isSame(content, theirs ?? base ?? ours);
  const upload = hasNews ? { content, body: rules.withUnknown?.(content, copy) ?? content } : null;
  return { merged, theirs, base, upload };
}

/**
 * Returns the value that both sides last had in common. For that, finds out whether the server has received the last
 * upload.
 */
function baseFor<T>(rules: MergeRules<T>, { base, sent }: MergeInput<T>, theirs: T | null): T | undefined {
  if (theirs === null || sent?.base === undefined) return base;
  const hasArrived = isSame(rules.join(sent.base, sent.content, theirs), theirs);
  return hasArrived ? sent.ours : sent.base;
}
