import { onSessionEnd } from "../../state/server/user-session";
import { createStore } from "../../state/storage/create-store";
import { type NoteTarget, typedTags } from "./note-rules";

export interface NoteRequest extends NoteTarget {
  /** The moment that the note is about; by default that of saving it. */
  zeitMs?: number | undefined;
  /** The note that is changed. */
  vorbelegung?: { notiz: string; tags: readonly string[] } | undefined;
  onGespeichert?: (() => void) | undefined;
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

const drafts = new Map<string, NoteDraft>();

onSessionEnd(() => {
  drafts.clear();
  closeNote();
});

export const openNote = (request: NoteRequest): void => NoteDeskStore.setState({ request });

export const closeNote = (): void => NoteDeskStore.setState({ request: null });

export const draftKey = ({ quelle, kontoId, symbol, seite, positionKey = "" }: NoteTarget): string =>
  JSON.stringify([quelle, kontoId, symbol, seite, positionKey]);

export const draftOf = (request: NoteRequest): NoteDraft =>
  drafts.get(draftKey(request)) ?? {
    text: request.vorbelegung?.notiz ?? "",
    tags: typedTags(request.vorbelegung?.tags ?? []),
  };

/** Null once it is saved. */
export function keepDraft(target: NoteTarget, draft: NoteDraft | null): void {
  if (draft) drafts.set(draftKey(target), draft);
  else drafts.delete(draftKey(target));
}
