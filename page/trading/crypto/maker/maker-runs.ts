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

/**
 * A maker run (a limit order that follows the price until it is filled) that this page knows about. The run is
 * forgotten after the notice about its end was closed, unless an order of the run may still be in the market.
 */
export interface MakerRun {
  key: string;
  /** Undefined after the run has ended. */
  progress?: MakerRunProgress | undefined;
  /** When the user stopped the run to close the whole position at the market price, as a `steadyNow` time. */
  leftAt?: number | undefined;
  /** How the run ended. Still set if the run was reported as ended, but then turned out to be active. */
  outcome?: MakerRunOutcome | undefined;
  /** True if the user has closed the notice about the end. */
  isDismissed?: boolean;
}

type ByRun<T> = Readonly<Record<string, T>>;

/** All runs by their ids. Everything that must survive a reload is in `OpenRunsStore`. */
export const RunsStore = createStore<{ runs: ByRun<MakerRun> }>(() => ({ runs: {} }));

export const runOf = (id: string): MakerRun | undefined => RunsStore.getState().runs[id];

export const noteRun = (id: string, run: MakerRun): void =>
  RunsStore.setState(({ runs }) => ({ runs: { ...runs, [id]: run } }));

export function changeRun(id: string, patch: Partial<MakerRun>): void {
  const run = runOf(id);
  if (run) noteRun(id, { ...run, ...patch });
}

export const forgetRun = (id: string): void => RunsStore.setState(({ runs: { [id]: _gone, ...runs } }) => ({ runs }));

/** The functions that stop the maker runs, by the runs' ids. */
export const makerRunStoppers = new Map<string, () => void>();

/**
 * The times of the last reports, by the runs' ids, as `steadyNow` times. They aren't in the store, because all views
 * would render at each report.
 */
export const heardOfRun = new Map<string, number>();

export function stopRun(id: string): void {
  try {
    makerRunStoppers.get(id)?.();
  } catch (error) {
    console.warn("[maker] stop failed:", error);
  }
}

export type GoingRun = MakerRun & { id: string; progress: MakerRunProgress };

/** Returns the active maker runs. With `key`, returns only those for one side of a pair. */
export const goingRuns = (runs: ByRun<MakerRun>, key?: string): GoingRun[] =>
  Object.entries(runs).flatMap(([id, run]) =>
    run.progress && (key === undefined || run.key === key) ? [{ ...run, id, progress: run.progress }] : [],
  );

/** Returns the price of the active maker run's order. Null if there is no run or no order. */
export const useRunPrice = (key: string): number | null =>
  RunsStore(({ runs }) => goingRuns(runs, key).at(-1)?.progress.orderPreis ?? null);

export const runsAt = (key: string): GoingRun[] => goingRuns(RunsStore.getState().runs, key);

/**
 * Call when the user wants to close the whole position at the market price. Stops all maker runs for this pair and
 * side. If a stopped run was closing a part of the position, `takeCloseIntent` later decides whether to close the rest
 * of that part.
 */
export function leaveAtOnce(key: string): void {
  for (const { id } of runsAt(key)) {
    changeRun(id, { leftAt: steadyNow() });
    stopRun(id);
  }
}

export const isClosingAt = (key: string): boolean => runsAt(key).some(({ progress }) => progress.aktion === "close");

/**
 * If a maker run is closing the position, stops the run, so that the remaining coins can be closed at the market price.
 * Returns false if no maker run is closing the position.
 */
export function hurryClose(key: string): boolean {
  const isClosing = isClosingAt(key);
  if (isClosing) leaveAtOnce(key);
  return isClosing;
}

/** Returns the error text for an attempt to start a second maker run for the pair and side in `key`. */
export const textOfHeld = (key: string): string =>
  t(runsAt(key).some(({ progress }) => progress.aktion === "open") ? "maker.laeuftSchon" : "maker.schliesstSchon");

/** Call when the user closes the notice about the end of a run. */
export function dismissEnd(id: string): void {
  changeOpenRun(id, { isDismissed: true, read: runOf(id)?.outcome });
  if (openRun(id)) changeRun(id, { isDismissed: true });
  else forgetRun(id);
}

/** Removes the notices of ended runs for this pair and side, except if an order may still be in the market. */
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

/** Returns the run's exchange, pair and side as the log shows them, such as "bitget BTCUSDT long". */
export const protocolPlaceOf = (key: string): string => key.replaceAll("|", " ");

/** Returns "maker" if a maker run must fill the order, and "blockieren" (block) if another run prevents that. */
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
 * Shows a notice that an attempt to open or close a position failed before anything was ordered. Returns false if only
 * a log entry was written. That happens while a maker run is active for the same pair and side, or while there is a
 * notice about an order that may still be in the market.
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
    (run) => run.key === key && (run.progress || (run.outcome && !run.isDismissed && needsOrderCheck(run.outcome))),
  );
  if (isHeld) return false;
  forgetEnds(key);
  noteRun(newClientId(), { key, outcome: makerOutcome({ art: "fehler", text }, menge, 0, aktion, cTime) });
  return true;
}

/**
 * Returns true if an order of the run may still be in the market. If the run was to close a position, the terminal then
 * doesn't close the remaining coins, because this order may close them.
 */
export const needsOrderCheck = ({ art, grund, orderOffen, text }: MakerRunOutcome): boolean =>
  orderOffen || grund === "zustand_unbekannt" || (art === "fehler" && text === UNDELIVERED_STOP);

/** Returns true if it isn't known yet what the maker run has done. */
export const isUnknownEnd = (outcome: MakerRunOutcome): boolean =>
  outcome.grund === "zustand_unbekannt" || (needsOrderCheck(outcome) && !outcome.orderOffen);

const ENDED_WITHIN_MS = 120_000;

/**
 * Returns true if the run ended soon after `sinceMs`, the time when the user wanted to close the whole position. If the
 * run ends later, this wish no longer counts.
 */
export const isRecentEnd = ({ zeitMs }: MakerRunOutcome, sinceMs: number | null | undefined): boolean =>
  typeof sinceMs === "number" && zeitMs >= sinceMs && zeitMs <= sinceMs + ENDED_WITHIN_MS;

/**
 * Returns true if a maker run was closing a position until the user stopped the run, soon after `sinceMs` (see
 * `isRecentEnd`), and no order of the run is still in the market.
 */
export function isRecentAbortedClose(outcome: MakerRunOutcome, sinceMs: number | null | undefined): boolean {
  const { aktion, art, grund, orderOffen } = outcome;
  const isAborted = (art === "nicht_gefuellt" || art === "teilgefuellt") && grund === "abbruch" && orderOffen === false;
  return aktion === "close" && isAborted && isRecentEnd(outcome, sinceMs);
}

/** Returns true if an order of the run at `price` would be further from the market than one at `other`. */
export function isBeyond(key: string, aktion: MakerAction, price: number, other: number): boolean {
  const buys = makerOrderSide(parseMakerRunKey(key)?.seite ?? "long", aktion) === "long";
  return buys ? price < other : price > other;
}
