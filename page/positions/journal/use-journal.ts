import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { refusalOf } from "../../../src/page-api/refusal";
import { keepAsking, startPoll } from "../../state/poll";
import {
  type JournalAccount,
  type JournalAnalysis,
  type JournalNote,
  type JournalPosition,
  type JournalScreenshot,
  journalApi,
} from "../../state/server/journal-routes";
import { steadyNow } from "../../state/steady-clock";
import { readAccounts, readAnalysis, readNotes, readScreenshots } from "../journal-records";
import { JournalIndex } from "./journal-rules";

export const JOURNAL_PERIODS = [30, 90, 180, 365] as const;
export const ALL_ACCOUNTS = "alle";
const JOURNAL_REFRESH_MS = 60_000;

export interface Journal {
  /** The last good answer, kept through failures and until another period or account has arrived. */
  analysis: JournalAnalysis | null;
  index: JournalIndex;
  /** False while nobody knows what was noted: a new note would take the place of the old one. */
  hasNotes: boolean;
  accounts: readonly JournalAccount[];
  /** Names the text that says what went wrong. */
  error: "tagebuch.anmelden" | "tagebuch.fehler" | null;
  isLoading: boolean;
  reload(): void;
  /** Shows a note that was just saved, whatever an answer says that was asked for before. */
  noteSaved(note: JournalNote): void;
}

interface Read {
  /** When it was asked for, by `steadyNow`. */
  since: number;
  /** Names period and account. */
  of: string;
  analysis: JournalAnalysis | null;
  /** Null while nobody knows them. */
  screenshots: readonly JournalScreenshot[] | null;
  notes: readonly JournalNote[] | null;
}

const NOTHING: Read = { since: 0, of: "", analysis: null, screenshots: null, notes: null };

/** The user's journal as the server keeps it, read again every minute. */
export function useJournal(days: number, account: string): Journal {
  const [read, setRead] = useState(NOTHING);
  const [accounts, setAccounts] = useState<readonly JournalAccount[]>([]);
  const [error, setError] = useState<Journal["error"]>(null);
  const [isLoading, setLoading] = useState(true);
  const [reloads, setReloads] = useState(0);

  const saved = useRef<readonly SavedNote[]>([]);

  useEffect(() => {
    const poll = startPoll({
      everyMs: JOURNAL_REFRESH_MS,
      restsHidden: true,
      // That the server can't be reached must be said, and only a failure says it.
      worksOffline: true,
      ask: () => {
        setLoading(true);
        return readJournal(days, account);
      },
      take: (next) => {
        saved.current = saved.current.filter(({ at }) => at >= next.since);
        setRead((last) => withLast({ ...next, notes: next.notes && withSaved(next.notes, saved.current) }, last));
        if (next.analysis) setError(null);
        setLoading(false);
      },
      failed: (failure) => {
        setError(refusalOf(failure)?.status === 401 ? "tagebuch.anmelden" : "tagebuch.fehler");
        setLoading(false);
      },
    });
    return poll.end;
  }, [days, account, reloads]);

  useEffect(
    () => keepAsking(journalApi.accounts, (answer) => setAccounts((last) => readAccounts(answer) ?? last)),
    [reloads],
  );

  const { analysis, screenshots, notes } = read;
  const index = useMemo(
    () => new JournalIndex(screenshots ?? [], notes ?? [], analysis?.positionen ?? []),
    [screenshots, notes, analysis],
  );
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  const noteSaved = useCallback(
    (note: JournalNote) => {
      const entry = { note, at: steadyNow() };
      saved.current = [entry, ...saved.current];
      setRead((last) => ({ ...last, notes: last.notes && withSaved(last.notes, [entry]) }));
      reload();
    },
    [reload],
  );
  return { analysis, index, hasNotes: notes !== null, accounts, error, isLoading, reload, noteSaved };
}

interface SavedNote {
  note: JournalNote;
  at: number;
}

/** A position has one note of its own. The newest come first. */
function withSaved(notes: readonly JournalNote[], saved: readonly SavedNote[]): readonly JournalNote[] {
  const newest = saved.filter(({ note }, at) => saved.findIndex((other) => isOfSame(other.note, note)) === at);
  const isReplaced = (old: JournalNote) => newest.some(({ note }) => isOfSame(note, old));
  return newest.length === 0
    ? notes
    : [...newest.map(({ note }) => note), ...notes.filter((note) => !isReplaced(note))];
}

const isOfSame = (one: JournalNote, other: JournalNote): boolean =>
  one.id === other.id || (one.positionKey !== null && one.positionKey === other.positionKey);

/** What one answer lacks stays as it was. */
function withLast(next: Read, last: Read): Read {
  const isSame = next.of === last.of;
  // The positions of one account don't go with the notes of another.
  if (!next.analysis && !isSame) return last;
  return {
    since: next.since,
    of: next.of,
    analysis: next.analysis ?? last.analysis,
    screenshots: next.screenshots ?? (isSame ? last.screenshots : null),
    notes: next.notes ?? (isSame ? last.notes : null),
  };
}

const DAY_MS = 86_400_000;

async function readJournal(days: number, account: string): Promise<Read> {
  const since = steadyNow();
  const one = account === ALL_ACCOUNTS ? undefined : account;
  const notesOf = (period: number) => journalApi.notes(period, one).then(readNotes, () => null);
  const [answer, screenshots, notes] = await Promise.all([
    journalApi.analysis(account, days),
    journalApi.screenshots(days, one).then(readScreenshots, () => null),
    notesOf(days),
  ]);
  const analysis = readAnalysis(answer);
  // The note of a position that was opened earlier is as old as that: who doesn't see it would write over it.
  const needed = periodSince(analysis?.positionen ?? []);
  return {
    since,
    of: `${days} ${account}`,
    analysis,
    screenshots,
    notes: needed > days ? await notesOf(needed) : notes,
  };
}

/** The shortest one that reaches back to every opening. */
function periodSince(positions: readonly JournalPosition[]): number {
  const oldest = positions.reduce((time, { eroeffnetMs }) => Math.min(time, eroeffnetMs || time), Date.now());
  return JOURNAL_PERIODS.find((days) => Date.now() - oldest < days * DAY_MS) ?? 365;
}
