import { useCallback, useEffect, useMemo, useState } from "react";
import { startPoll } from "../../state/poll";
import { statusOf } from "../../state/server/api-client";
import {
  type JournalAccount,
  type JournalAnalysis,
  type JournalNote,
  type JournalPosition,
  type JournalScreenshot,
  journalApi,
} from "../../state/server/journal-routes";
import { readAccounts, readAnalysis, readNotes, readScreenshots } from "./journal-records";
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
}

interface Read {
  /** Names period and account. */
  of: string;
  analysis: JournalAnalysis | null;
  /** Null while nobody knows them. */
  screenshots: readonly JournalScreenshot[] | null;
  notes: readonly JournalNote[] | null;
}

const NOTHING: Read = { of: "", analysis: null, screenshots: null, notes: null };

/** The user's journal as the server keeps it, read again every minute. */
export function useJournal(days: number, account: string): Journal {
  const [read, setRead] = useState(NOTHING);
  const [accounts, setAccounts] = useState<readonly JournalAccount[]>([]);
  const [error, setError] = useState<Journal["error"]>(null);
  const [isLoading, setLoading] = useState(true);
  const [reloads, setReloads] = useState(0);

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
        setRead((last) => withLast(next, last));
        if (next.analysis) setError(null);
        setLoading(false);
      },
      failed: (failure) => {
        setError(statusOf(failure) === 401 ? "tagebuch.anmelden" : "tagebuch.fehler");
        setLoading(false);
      },
    });
    return poll.end;
  }, [days, account, reloads]);

  useEffect(() => {
    let isCurrent = true;
    const take = (answer: unknown) => isCurrent && setAccounts((last) => readAccounts(answer) ?? last);
    journalApi.accounts().then(take, () => {});
    return () => {
      isCurrent = false;
    };
  }, [reloads]);

  const { analysis, screenshots, notes } = read;
  const index = useMemo(() => new JournalIndex(screenshots ?? [], notes ?? []), [screenshots, notes]);
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  return { analysis, index, hasNotes: notes !== null, accounts, error, isLoading, reload };
}

/** What one answer lacks stays as it was. */
function withLast(next: Read, last: Read): Read {
  const isSame = next.of === last.of;
  // The positions of one account don't go with the notes of another.
  if (!next.analysis && !isSame) return last;
  return {
    of: next.of,
    analysis: next.analysis ?? last.analysis,
    screenshots: next.screenshots ?? (isSame ? last.screenshots : null),
    notes: next.notes ?? (isSame ? last.notes : null),
  };
}

const DAY_MS = 86_400_000;

async function readJournal(days: number, account: string): Promise<Read> {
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
