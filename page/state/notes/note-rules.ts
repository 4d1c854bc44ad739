import type { JournalNote } from "../server/journal-routes";

export type NoteSource = "mt4" | "mt5" | "bitget-futures" | "bitget-spot";
export type NoteSide = "long" | "short" | "unbekannt";

/** The position, or the symbol of an account, that a note is about. */
export interface NoteTarget {
  quelle: NoteSource;
  /** The connection id of a MetaTrader account, or the name of an exchange. */
  kontoId: string;
  symbol: string;
  seite: NoteSide;
  /**
   * The journal's key of a position. Only set if the note is about this position, not about the symbol in general. A
   * position can have only one such note, so a new note replaces the old one.
   */
  positionKey?: string | undefined;
}

const MAX_TAGS = 20;
const MAX_TAG_LENGTH = 40;

const isSide = (text: string): boolean => text === "long" || text === "short";

/** Returns the typed tags as a list, with the side as the first tag. */
export function parseNoteTags(text: string, seite: NoteSide): string[] {
  const typed = text.split(",").map((tag) => tag.trim().slice(0, MAX_TAG_LENGTH));
  const tags = [isSide(seite) ? seite : "", ...typed].filter((tag) => tag !== "");
  return [...new Set(tags)].slice(0, MAX_TAGS);
}

/** Returns the tags as the user typed them, without the side, because each save adds the side again. */
export const typedTags = (tags: readonly string[]): string => tags.filter((tag) => !isSide(tag)).join(", ");

/** Returns the notes about a symbol, newest first. For MetaTrader, only notes of the same account are included. */
export function notesForTarget<N extends JournalNote>(
  notes: readonly N[],
  { quelle, kontoId, symbol }: NoteTarget,
): N[] {
  const isOfAccount = (note: N) => (quelle !== "mt4" && quelle !== "mt5") || note.kontoId === kontoId;
  return notes
    .filter((note) => note.quelle === quelle && note.symbol === symbol && isOfAccount(note))
    .sort((a, b) => b.zeitMs - a.zeitMs);
}
