import { newClientId } from "../../../state/client-id";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { createStore } from "../../../state/storage/create-store";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { logProtokoll } from "../../commands/protocol-store";
import { makerOrderSide } from "./maker-step";
import { changeOpenRun, openRun } from "./open-runs";
import {
  type MakerAction,
  type MakerFinalReport,
  type MakerRunOutcome,
  type MakerRunProgress,
  type MakerSide,
  UNDELIVERED_STOP,
} from "./run-types";

/** A maker run as this page knows it: since it began or was heard of, until the user has read how it ended. */
export interface MakerRun {
  key: string;
  /** While it goes on. */
  progress?: MakerRunProgress | undefined;
  /** When the user said that he wants all of its side closed at the market price, by the steady clock. */
  leftAt?: number | undefined;
  /** What was told of its end last. */
  outcome?: MakerRunOutcome | undefined;
  /** The user has taken that notice away. */
  isRead?: boolean;
}

type ByRun<T> = Readonly<Record<string, T>>;

/** By their ids. What must outlive the page stands in `OpenRunsStore`. */
export const RunsStore = createStore<{ runs: ByRun<MakerRun> }>(() => ({ runs: {} }));

export const runOf = (id: string): MakerRun | undefined => RunsStore.getState().runs[id];

export const noteRun = (id: string, run: MakerRun): void =>
  RunsStore.setState(({ runs }) => ({ runs: { ...runs, [id]: run } }));

export function changeRun(id: string, patch: Partial<MakerRun>): void {
  const run = runOf(id);
  if (run) noteRun(id, { ...run, ...patch });
}

export const forgetRun = (id: string): void => RunsStore.setState(({ runs: { [id]: _gone, ...runs } }) => ({ runs }));

/** By id, of the runs that this page follows: how to stop them. */
export const makerRunStoppers = new Map<string, () => void>();

/** By id: when it last told where it stands, by the steady clock. Kept apart: views must not render at every sign of life. */
export const heardOfRun = new Map<string, number>();

export function stopRun(id: string): void {
  try {
    makerRunStoppers.get(id)?.();
  } catch (error) {
    console.warn("[maker] stop failed:", error);
  }
}

export type GoingRun = MakerRun & { id: string; progress: MakerRunProgress };

/** Those that go on, at one side of a pair or at all. */
export const goingRuns = (runs: ByRun<MakerRun>, key?: string): GoingRun[] =>
  Object.entries(runs).flatMap(([id, run]) =>
    run.progress && (key === undefined || run.key === key) ? [{ ...run, id, progress: run.progress }] : [],
  );

/** At which the order lies of the run that goes on there. */
export const useRunPrice = (key: string): number | null =>
  RunsStore(({ runs }) => goingRuns(runs, key).at(-1)?.progress.orderPreis ?? null);

export const runsAt = (key: string): GoingRun[] => goingRuns(RunsStore.getState().runs, key);

/** The user wants all of the side closed. A run's rest is seen to when it has stopped. */
export function leaveAtOnce(key: string): void {
  for (const { id } of runsAt(key)) {
    changeRun(id, { leftAt: steadyNow() });
    stopRun(id);
  }
}

export const isClosingAt = (key: string): boolean => runsAt(key).some(({ progress }) => progress.aktion === "close");

/** The same for a position of which nothing is free: false where no run is closing it. */
export function hurryClose(key: string): boolean {
  const isClosing = isClosingAt(key);
  if (isClosing) leaveAtOnce(key);
  return isClosing;
}

/** Why no other run can start there. */
export const textOfHeld = (key: string): string =>
  t(runsAt(key).some(({ progress }) => progress.aktion === "open") ? "maker.laeuftSchon" : "maker.schliesstSchon");

/** The user has read how the run has ended. */
export function dismissEnd(id: string): void {
  changeOpenRun(id, { isDismissed: true, read: runOf(id)?.outcome });
  if (openRun(id)) changeRun(id, { isRead: true });
  else forgetRun(id);
}

/** What was said there of earlier ends is over, unless something of them may still be in the market. */
export function forgetEnds(key: string): void {
  for (const [id, { key: of, progress, outcome }] of Object.entries(RunsStore.getState().runs))
    if (of === key && !progress && outcome && !needsOrderCheck(outcome)) dismissEnd(id);
}

export const makerRunKey = (exchange: string, symbol: string, seite: MakerSide): string =>
  `${exchange}|${symbol}|${seite}`;

export function parseMakerRunKey(key: string): { exchange: string; symbol: string; seite: MakerSide } | null {
  const [exchange = "", symbol = "", seite, ...more] = key.split("|");
  return (seite === "long" || seite === "short") && more.length === 0 ? { exchange, symbol, seite } : null;
}

/** How the action protocol names the run. */
export const protocolPlaceOf = (key: string): string => key.replaceAll("|", " ");

/** Whether an order goes the maker's way. */
export function makerMode(order: {
  aktiv: boolean;
  istMarkt: boolean;
  laeuft: boolean;
}): "normal" | "blockieren" | "maker" {
  if (!order.aktiv || !order.istMarkt) return "normal";
  return order.laeuft ? "blockieren" : "maker";
}

export function makerOutcome(
  report: MakerFinalReport,
  menge: string,
  schritte: number,
  aktion: MakerAction,
  cTime?: CryptoPosition["cTime"],
): MakerRunOutcome {
  const common = { menge, aktion, cTime, zeitMs: steadyNow() };
  switch (report.art) {
    case "gefuellt":
      return { ...common, art: "gefuellt", grund: "gefuellt", orderOffen: false, schritte: report.anpassungen };
    case "teilgefuellt": {
      const { art, grund, orderOffen, anpassungen, gefuellt, rest, text } = report;
      return { ...common, art, grund, orderOffen, schritte: anpassungen, gefuellt, rest, ...(text && { text }) };
    }
    case "fehler":
      return { ...common, art: "fehler", grund: "fehler", orderOffen: false, schritte, text: report.text };
    case "beendet":
      return { ...common, art: "nicht_gefuellt", grund: report.grund, orderOffen: report.orderOffen, schritte };
  }
}

/**
 * For a run that was refused before it started: told like a run's outcome, unless one runs there, or an earlier one may have
 * left an order that the user must still hear of: then it stands in the log alone, and the answer is false.
 */
export function recordMakerFailure(
  key: string,
  text: string,
  aktion: MakerAction,
  menge: string,
  cTime?: CryptoPosition["cTime"],
): boolean {
  if (!key) return false;
  logProtokoll("fehler", protocolPlaceOf(key), text, { menge });
  const isHeld = Object.values(RunsStore.getState().runs).some(
    (run) => run.key === key && (run.progress || (run.outcome && !run.isRead && needsOrderCheck(run.outcome))),
  );
  if (isHeld) return false;
  forgetEnds(key);
  noteRun(newClientId(), { key, outcome: makerOutcome({ art: "fehler", text }, menge, 0, aktion, cTime) });
  return true;
}

/** Something may still be in the market: the user must look, and nothing may be closed by itself. */
export const needsOrderCheck = ({ art, grund, orderOffen, text }: MakerRunOutcome): boolean =>
  orderOffen || grund === "zustand_unbekannt" || (art === "fehler" && text === UNDELIVERED_STOP);

/** Nobody can say yet what the run has done. */
export const isUnknownEnd = (outcome: MakerRunOutcome): boolean =>
  outcome.grund === "zustand_unbekannt" || (needsOrderCheck(outcome) && !outcome.orderOffen);

const ENDED_WITHIN_MS = 120_000;

/** Whether the run ended so soon after that moment that what the user said then still holds. */
export const isRecentEnd = ({ zeitMs }: MakerRunOutcome, sinceMs: number | null | undefined): boolean =>
  typeof sinceMs === "number" && zeitMs >= sinceMs && zeitMs <= sinceMs + ENDED_WITHIN_MS;

/** Whether a close ended because the user stopped it after that moment, with nothing of it left in the market. */
export function isRecentAbortedClose(outcome: MakerRunOutcome, sinceMs: number | null | undefined): boolean {
  const { aktion, art, grund, orderOffen } = outcome;
  const isAborted = (art === "nicht_gefuellt" || art === "teilgefuellt") && grund === "abbruch" && orderOffen === false;
  return aktion === "close" && isAborted && isRecentEnd(outcome, sinceMs);
}

/** Whether a run's order would lie further from the market at that price than at the other one. */
export function isBeyond(key: string, aktion: MakerAction, price: number, other: number): boolean {
  const buys = makerOrderSide(parseMakerRunKey(key)?.seite ?? "long", aktion) === "long";
  return buys ? price < other : price > other;
}
