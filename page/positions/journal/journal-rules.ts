import { instrumentOf } from "../../state/accounts/symbols/instrument";
import type { JournalNote, JournalPosition, JournalScreenshot } from "../../state/server/journal-routes";
import { formatSize } from "../../ui/format";

/** Notes and pictures from up to this long before the opening or after the close also belong to the position. */
const AROUND_MS = 180_000;

/** `eigene` is the note about this position. `weitere` are notes about its symbol from the time when it was open. */
export interface PositionNotes {
  eigene: JournalNote | null;
  weitere: readonly JournalNote[];
}

/** Returns the id of the position's account. In `kontoId`, the server can add a "|" and a further part to this id. */
export const accountOf = ({ kontoId }: Pick<JournalPosition, "kontoId">): string => kontoId.split("|", 1)[0] as string;

/**
 * Finds the pictures and notes of a position by its account, its symbol and the time when it was open. If the position
 * is still open, this time ends with `now`, the current time. The pictures and notes are grouped in advance, because a
 * year can have thousands of them.
 */
export class JournalIndex {
  private readonly _screenshots: ReadonlyMap<string, readonly JournalScreenshot[]>;
  private readonly _notes: ReadonlyMap<string, readonly JournalNote[]>;
  private readonly _ownNotes = new Map<string, JournalNote>();
  private readonly _positions: ReadonlyMap<string, readonly JournalPosition[]>;

  constructor(
    screenshots: readonly JournalScreenshot[],
    notes: readonly JournalNote[],
    positions: readonly JournalPosition[],
  ) {
    this._screenshots = byPlace(screenshots);
    this._positions = grouped(positions, placeOfPosition);
    this._notes = byPlace(notes.filter(({ positionKey }) => positionKey === null));
    for (const note of notes)
      if (note.positionKey !== null && !this._ownNotes.has(note.positionKey))
        this._ownNotes.set(note.positionKey, note);
  }

  screenshotsForPosition(position: JournalPosition, now: number): readonly JournalScreenshot[] {
    return during(this._screenshots, position, now).filter((picture) => this._belongsTo(picture, position));
  }

  /**
   * Returns true if the picture belongs to this position. Call only with pictures from the time when the position was
   * open. A picture that the user took belongs to every position that was open then. A picture that was taken
   * automatically, when a position was opened or closed, belongs only to the position whose opening or close is nearest
   * in time.
   */
  private _belongsTo({ ereignis, zeitMs }: JournalScreenshot, position: JournalPosition): boolean {
    const field = ereignis === "offen" ? "eroeffnetMs" : ereignis === "geschlossen" ? "geschlossenMs" : null;
    if (!field) return true;
    const distance = ({ [field]: at }: JournalPosition) =>
      at === null ? Number.POSITIVE_INFINITY : Math.abs(at - zeitMs);
    const own = distance(position);
    const others = this._positions.get(placeOfPosition(position)) ?? [];
    return own < Number.POSITIVE_INFINITY && others.every((other) => distance(other) >= own);
  }

  matchJournalNotes(position: JournalPosition, now: number): PositionNotes {
    return {
      eigene: this._ownNotes.get(position.schluessel) ?? null,
      weitere: during(this._notes, position, now),
    };
  }
}

interface Dated {
  kontoId: string;
  symbol: string;
  zeitMs: number;
}

const placeOf = (account: string, symbol: string) => `${account}|${instrumentOf(symbol).own}`;

const placeOfPosition = (position: JournalPosition) => placeOf(accountOf(position), position.instrument);

/** Groups the entries by account and symbol. The oldest entry comes first. */
const byPlace = <E extends Dated>(entries: readonly E[]): Map<string, E[]> =>
  grouped(
    [...entries].sort((a, b) => a.zeitMs - b.zeitMs),
    ({ kontoId, symbol }) => placeOf(kontoId, symbol),
  );

function grouped<E>(entries: readonly E[], keyOf: (entry: E) => string): Map<string, E[]> {
  const groups = new Map<string, E[]>();
  for (const entry of entries) {
    const key = keyOf(entry);
    const group = groups.get(key);
    if (group) group.push(entry);
    else groups.set(key, [entry]);
  }
  return groups;
}

function during<E extends Dated>(
  groups: ReadonlyMap<string, readonly E[]>,
  position: JournalPosition,
  now: number,
): readonly E[] {
  const from = position.eroeffnetMs - AROUND_MS;
  const to = (position.geschlossenMs ?? now) + AROUND_MS;
  const group = groups.get(placeOfPosition(position)) ?? [];
  return group.filter(({ zeitMs }) => zeitMs >= from && zeitMs <= to);
}

/** Returns the duration in a suitable unit, such as "45 min", "3.5 h" or "2 d", or `openText` for an open position. */
export function formatJournalDuration(
  { eroeffnetMs, geschlossenMs }: Pick<JournalPosition, "eroeffnetMs" | "geschlossenMs">,
  openText: string,
): string {
  if (geschlossenMs === null) return openText;
  const minutes = Math.round((geschlossenMs - eroeffnetMs) / 60_000);
  if (Number.isNaN(minutes)) return "—";
  if (minutes < 60) return `${minutes} min`;
  return minutes < 1440 ? `${formatSize(minutes / 60, 1)} h` : `${formatSize(minutes / 1440, 1)} d`;
}

/** Returns the position's symbol, side, account and notes as one string in lower case, for the search. */
export function searchText(position: JournalPosition, account: string, notes: PositionNotes): string {
  const written = [notes.eigene, ...notes.weitere].flatMap((note) =>
    note ? [note.notiz, ...note.tags.map((tag) => `#${tag}`)] : [],
  );
  return [position.instrument, position.richtung, account, ...written].join("\n").toLowerCase();
}

/** Returns true if the text contains every word of the search, in any order. */
export function hasWords(text: string, search: string): boolean {
  return search
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

/** Returns the text key of the picture's name. */
export const pictureName = ({ ereignis }: Pick<JournalScreenshot, "ereignis">): string =>
  ereignis === "offen" ? "tagebuch.bildOffen" : ereignis === "geschlossen" ? "tagebuch.bildZu" : "tagebuch.bildManuell";
