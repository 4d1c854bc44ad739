import { useCallback, useMemo, useState } from "react";
import { refusalOf } from "../../../src/page-api/refusal";
import { askFitting } from "../../state/ask-fitting";
import {
  type JournalAccount,
  type JournalAnalysis,
  type JournalNote,
  type JournalPosition,
  journalApi,
} from "../../state/server/journal-routes";
import { useAnswer } from "../../state/use-answer";
import { steadyNow, worldTime } from "../../state/when";
import { t } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { readAccounts, readAnalysis, readNotes, readScreenshots } from "../journal-records";
import { JournalIndex } from "./journal-rules";

export const JOURNAL_PERIODS = [30, 90, 180, 365] as const;
export const ALL_ACCOUNTS = "alle";
const EACH_MINUTE = { everyMs: 60_000, restsHidden: true };

export interface Journal {
  /** The last successful answer for this period and account. It stays while later requests fail. */
  analysis: JournalAnalysis | null;
  index: JournalIndex;
  /**
   * The time in ms since which all notes are known, or Infinity if no notes are known. The notes of older positions
   * can't be edited, because saving would replace a note that the user can't see.
   */
  notesSince: number;
  /** Texts that say which older notes and pictures are missing because one answer couldn't hold them. */
  missing: readonly string[];
  accounts: readonly JournalAccount[];
  /** The key of the text that says what went wrong. */
  error: "tagebuch.anmelden" | "tagebuch.fehler" | null;
  isLoading: boolean;
  reload(): void;
  /** Shows a note that was just saved. Answers to earlier requests don't replace it. */
  noteSaved(note: JournalNote): void;
}

/** Loads the user's journal from the server, and again every minute. */
export function useJournal(days: number, account: string): Journal {
  const [saved, setSaved] = useState<readonly SavedNote[]>([]);
  const [reloads, setReloads] = useState(0);
  const one = account === ALL_ACCOUNTS ? undefined : account;
  const analysis = useAnswer(
    `${days} ${account}`,
    { ...EACH_MINUTE, ask: async () => readable(readAnalysis(await journalApi.analysis(account, days))) },
    reloads,
  );
  const screenshots = useAnswer(
    `${days} ${account}`,
    {
      ...EACH_MINUTE,
      ask: useNewest(account, days, async (back) => readScreenshots(await journalApi.screenshots(back, one))),
    },
    reloads,
  );
  // The note of a position is dated with the time when the position was opened. So load all notes since the oldest
  // position was opened. If a note were missing, the user could replace it without having seen it.
  const noteDays = Math.max(days, periodSince(analysis.value?.positionen ?? []));
  const notes = useAnswer(
    `${noteDays} ${account}`,
    { ...EACH_MINUTE, ask: useNewest(account, noteDays, async (back) => readNotes(await journalApi.notes(back, one))) },
    reloads,
  );
  const accounts = useAnswer("", { ask: async () => readable(readAccounts(await journalApi.accounts())) }, reloads);

  const index = useMemo(() => {
    const newer = saved.filter(({ at }) => at >= (notes.askedAt ?? 0));
    return new JournalIndex(
      screenshots.value?.rows ?? [],
      withSaved(notes.value?.rows ?? [], newer),
      analysis.value?.positionen ?? [],
    );
  }, [screenshots.value, notes.value, notes.askedAt, saved, analysis.value]);
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  const noteSaved = useCallback(
    (note: JournalNote) => {
      setSaved((last) => [{ note, at: steadyNow() }, ...last]);
      reload();
    },
    [reload],
  );
  const { fault } = analysis;
  return {
    analysis: analysis.value,
    index,
    notesSince: Math.max(notes.value?.since ?? Number.POSITIVE_INFINITY, worldTime() - noteDays * DAY_MS),
    missing: [
      ...missingBefore("tagebuch.notizenVor", notes.value?.since),
      ...missingBefore("tagebuch.bilderVor", screenshots.value?.since),
    ],
    accounts: accounts.value ?? NO_ACCOUNTS,
    error: fault === null ? null : refusalOf(fault)?.status === 401 ? "tagebuch.anmelden" : "tagebuch.fehler",
    isLoading: analysis.isAsking,
    reload,
    noteSaved,
  };
}

interface Newest<T> {
  rows: readonly T[];
  /** Rows before this time (in ms) are missing, because one answer can't hold all. -Infinity if none are missing. */
  since: number;
}

/**
 * Returns a function that loads the rows of the last `days` days. If one answer can't hold them, the function loads
 * fewer days, and begins with this smaller number at its next call.
 */
function useNewest<T>(
  account: string,
  days: number,
  read: (days: number) => Promise<readonly T[] | null>,
): () => Promise<Newest<T>> {
  const fitting = useMemo(() => ({ current: Number.POSITIVE_INFINITY }), [account]);
  return () =>
    askFitting(
      async (back) => {
        const rows = readable(await read(back));
        if (back < days) fitting.current = back;
        return { rows, since: back < days ? worldTime() - back * DAY_MS : Number.NEGATIVE_INFINITY };
      },
      Math.min(days, fitting.current),
      1,
    );
}

const missingBefore = (key: string, since = Number.NEGATIVE_INFINITY): string[] =>
  Number.isFinite(since) ? [t(key, { time: formatShortDateTime(since) })] : [];

const NO_ACCOUNTS: readonly JournalAccount[] = [];

function readable<T>(answer: T | null): T {
  if (answer === null) throw new Error("the journal can't be read");
  return answer;
}

interface SavedNote {
  note: JournalNote;
  at: number;
}

/** Puts the saved notes in front of the others. A saved note replaces the former note of the same position. */
function withSaved(notes: readonly JournalNote[], saved: readonly SavedNote[]): readonly JournalNote[] {
  const newest = saved.filter(({ note }, at) => saved.findIndex((other) => isOfSame(other.note, note)) === at);
  const isReplaced = (old: JournalNote) => newest.some(({ note }) => isOfSame(note, old));
  return newest.length === 0
    ? notes
    : [...newest.map(({ note }) => note), ...notes.filter((note) => !isReplaced(note))];
}

const isOfSame = (one: JournalNote, other: JournalNote): boolean =>
  one.id === other.id || (one.positionKey !== null && one.positionKey === other.positionKey);

const DAY_MS = 86_400_000;

/** Returns the shortest period that goes back to the opening of every position, but at most 365 days. */
function periodSince(positions: readonly JournalPosition[]): number {
  const oldest = positions.reduce((time, { eroeffnetMs }) => Math.min(time, eroeffnetMs || time), worldTime());
  return JOURNAL_PERIODS.find((days) => worldTime() - oldest < days * DAY_MS) ?? 365;
}
