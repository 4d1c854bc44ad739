import type { JournalNote } from "../server/journal-routes";
import { createStore } from "../storage/create-store";
import { isSame } from "../storage/join";
import { type NoteTarget, typedTags } from "./note-rules";

type StoredNote = Pick<JournalNote, "notiz" | "tags"> & Partial<Pick<JournalNote, "id">>;

export interface NoteRequest extends NoteTarget {
  /** The time that the note is about, in ms. Default: the time when the note is saved. */
  zeitMs?: number | undefined;
  /** The stored note that the user wants to change. */
  vorbelegung?: StoredNote | undefined;
  /** Returns the latest version of the note: another computer may have changed it while the editor is open. */
  neueste?: (() => StoredNote | undefined) | undefined;
  onGespeichert?: ((note: JournalNote) => void) | undefined;
}

export interface NoteDraft {
  text: string;
  tags: string;
}

interface NoteDesk {
  /** What the open editor is about. Null while the editor is closed. */
  request: NoteRequest | null;
}

/**
 * Says which note is open in the editor. All positions share one editor outside their rows, because a position may be
 * closed while the user writes about it. Unsaved text is kept as a draft.
 */
export const NoteDeskStore = createStore<NoteDesk>(() => ({ request: null }));

/** The content of the editor when it opens. */
export interface OpenedNote {
  /** The stored text, or the user's unsaved changes to it. */
  draft: NoteDraft;
  /** The stored text that `draft` is based on. */
  base: NoteDraft;
  /** The user's unsaved changes to an earlier stored text, which has been replaced in the meantime. */
  outdated: NoteDraft | null;
}

const drafts = new Map<string, { draft: NoteDraft; base: NoteDraft; sentAt?: number }>();

export const openNote = (request: NoteRequest): void => NoteDeskStore.setState({ request });

export const closeNote = (): void => NoteDeskStore.setState({ request: null });

export const draftKey = ({ quelle, kontoId, symbol, seite, positionKey = "" }: NoteTarget): string =>
  JSON.stringify([quelle, kontoId, symbol, seite, positionKey]);

export function openedNote(request: NoteRequest): OpenedNote {
  const base = storedDraft(request);
  const kept = drafts.get(draftKey(request));
  if (!kept) return { draft: base, base, outdated: null };
  return isSame(kept.base, base)
    ? { draft: kept.draft, base, outdated: null }
    : { draft: base, base, outdated: kept.draft };
}

export function storedDraft({ vorbelegung, neueste }: NoteRequest): NoteDraft {
  const { notiz = "", tags = [] } = (neueste ? neueste() : vorbelegung) ?? {};
  return { text: notiz, tags: typedTags(tags) };
}

/** Keeps the unsaved text, unless it is the same as the stored note. */
export function keepDraft(target: NoteTarget, draft: NoteDraft, base: NoteDraft): void {
  if (isSame(draft, base)) forgetDraft(target);
  else drafts.set(draftKey(target), { draft, base });
}

/**
 * Returns the time with which the draft was sent. A failed save may still have reached the server, so a retry needs the
 * same time to find the note.
 */
export const draftSentAt = (target: NoteTarget): number | undefined => drafts.get(draftKey(target))?.sentAt;

export function noteDraftSent(target: NoteTarget, sentAt: number): void {
  const kept = drafts.get(draftKey(target));
  if (kept) drafts.set(draftKey(target), { ...kept, sentAt });
}

export const forgetDraft = (target: NoteTarget): boolean => drafts.delete(draftKey(target));
