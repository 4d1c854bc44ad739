import type { JournalNote } from "../server/journal-routes";
import { createStore } from "../storage/create-store";
import { isSame } from "../storage/join";
import { type NoteTarget, typedTags } from "./note-rules";

type StoredNote = Pick<JournalNote, "notiz" | "tags">;

export interface NoteRequest extends NoteTarget {
  /** The moment that the note is about; by default that of saving it. */
  zeitMs?: number | undefined;
  /** The note that is changed. */
  vorbelegung?: StoredNote | undefined;
  /** What is known of it by now: it may have been written anew on another computer while the editor is open. */
  neueste?: (() => StoredNote | undefined) | undefined;
  onGespeichert?: ((note: JournalNote) => void) | undefined;
}

export interface NoteDraft {
  text: string;
  tags: string;
}

interface NoteDesk {
  /** What is being written about. */
  request: NoteRequest | null;
}

/**
 * One editor for all positions, outside their rows: a position may be closed while its note is being written. What was
 * typed is kept until it is saved.
 */
export const NoteDeskStore = createStore<NoteDesk>(() => ({ request: null }));

/** What the editor begins with. */
export interface OpenedNote {
  /** The stored words, or what was typed upon them. */
  draft: NoteDraft;
  /** The stored words that the draft began from. */
  base: NoteDraft;
  /** Typed upon words that were replaced meanwhile. */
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

/** What says the same as the stored note is no draft. */
export function keepDraft(target: NoteTarget, draft: NoteDraft, base: NoteDraft): void {
  if (isSame(draft, base)) forgetDraft(target);
  else drafts.set(draftKey(target), { draft, base });
}

/** Under this time the draft was sent, and may have been taken though its answer failed. */
export const draftSentAt = (target: NoteTarget): number | undefined => drafts.get(draftKey(target))?.sentAt;

export function noteDraftSent(target: NoteTarget, sentAt: number): void {
  const kept = drafts.get(draftKey(target));
  if (kept) drafts.set(draftKey(target), { ...kept, sentAt });
}

export const forgetDraft = (target: NoteTarget): boolean => drafts.delete(draftKey(target));
