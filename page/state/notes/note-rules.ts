import type { JournalNote } from "../server/journal-routes";

export type NoteSource = "mt4" | "mt5" | "bitget-futures" | "bitget-spot";
export type NoteSide = "long" | "short" | "unbekannt";

/** What a note is about. */
export interface NoteTarget {
  quelle: NoteSource;
  /** The connection of a MetaTrader account, the name of an exchange. */
  kontoId: string;
  symbol: string;
  seite: NoteSide;
  /** The journal's key of one position: the note is that position's own, and there is one. */
  positionKey?: string | undefined;
}

const MAX_TAGS = 20;
const MAX_TAG_LENGTH = 40;

const isSide = (text: string): boolean => text === "long" || text === "short";

/** The side comes first. */
export function parseNoteTags(text: string, seite: NoteSide): string[] {
  const typed = text.split(",").map((tag) => tag.trim().slice(0, MAX_TAG_LENGTH));
  const tags = [isSide(seite) ? seite : "", ...typed].filter((tag) => tag !== "");
  return [...new Set(tags)].slice(0, MAX_TAGS);
}

/** The tags as they were typed: the side is added anew at each save. */
export const typedTags = (tags: readonly string[]): string => tags.filter((tag) => !isSide(tag)).join(", ");

/** Newest first. Exchanges share their notes, MetaTrader accounts don't. */
export function notesForTarget<N extends JournalNote>(
  notes: readonly N[],
  { quelle, kontoId, symbol }: NoteTarget,
): N[] {
  const isOfAccount = (note: N) => (quelle !== "mt4" && quelle !== "mt5") || note.kontoId === kontoId;
  return notes
    .filter((note) => note.quelle === quelle && note.symbol === symbol && isOfAccount(note))
    .sort((a, b) => b.zeitMs - a.zeitMs);
}
