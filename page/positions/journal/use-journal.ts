import { useCallback, useMemo, useState } from "react";
import { refusalOf } from "../../../src/page-api/refusal";
import {
  type JournalAccount,
  type JournalAnalysis,
  type JournalNote,
  type JournalPosition,
  journalApi,
} from "../../state/server/journal-routes";
import { steadyNow } from "../../state/steady-clock";
import { useAnswer } from "../../state/use-answer";
import { readAccounts, readAnalysis, readNotes, readScreenshots } from "../journal-records";
import { JournalIndex } from "./journal-rules";

export const JOURNAL_PERIODS = [30, 90, 180, 365] as const;
export const ALL_ACCOUNTS = "alle";
/** That the server can't be reached must be said, and only a failure says it. */
const EACH_MINUTE = { everyMs: 60_000, restsHidden: true, worksOffline: true };

export interface Journal {
  /** The last good answer for this period and account, kept through failures. */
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

/** The user's journal as the server keeps it, read again every minute. */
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
    { ...EACH_MINUTE, ask: async () => readable(readScreenshots(await journalApi.screenshots(days, one))) },
    reloads,
  );
  // The note of a position that was opened earlier is as old as that: who doesn't see it would write over it.
  const noteDays = Math.max(days, periodSince(analysis.value?.positionen ?? []));
  const notes = useAnswer(
    `${noteDays} ${account}`,
    { ...EACH_MINUTE, ask: async () => readable(readNotes(await journalApi.notes(noteDays, one))) },
    reloads,
  );
  const accounts = useAnswer("", { ask: async () => readable(readAccounts(await journalApi.accounts())) }, reloads);

  const index = useMemo(() => {
    const newer = saved.filter(({ at }) => at >= (notes.askedAt ?? 0));
    return new JournalIndex(
      screenshots.value ?? [],
      withSaved(notes.value ?? [], newer),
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
    hasNotes: notes.value !== null,
    accounts: accounts.value ?? NO_ACCOUNTS,
    error: fault === null ? null : refusalOf(fault)?.status === 401 ? "tagebuch.anmelden" : "tagebuch.fehler",
    isLoading: analysis.isAsking,
    reload,
    noteSaved,
  };
}

const NO_ACCOUNTS: readonly JournalAccount[] = [];

function readable<T>(answer: T | null): T {
  if (answer === null) throw new Error("the journal can't be read");
  return answer;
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

const DAY_MS = 86_400_000;

/** The shortest one that reaches back to every opening. */
function periodSince(positions: readonly JournalPosition[]): number {
  const oldest = positions.reduce((time, { eroeffnetMs }) => Math.min(time, eroeffnetMs || time), Date.now());
  return JOURNAL_PERIODS.find((days) => Date.now() - oldest < days * DAY_MS) ?? 365;
}
