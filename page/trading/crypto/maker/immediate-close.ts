import type { CommandPlace } from "../../commands/running-commands";
import { accountOf } from "../sending/exchange-commands";
import { dispatchCloseRequest } from "./close-requests";
import { closeUnseen } from "./close-unseen";
import { changeRun, isRecentAbortedClose, isRecentEnd, needsOrderCheck, parseMakerRunKey, runOf } from "./maker-runs";
import type { MakerRunOutcome } from "./run-types";

/** Where commands for the run's side go. */
export function placeOfRun(runKey: string): CommandPlace {
  const { exchange = "", symbol = "", seite: side = "" } = parseMakerRunKey(runKey) ?? {};
  return { account: accountOf(exchange), symbol, side };
}

/** Offers what a run has left open to whoever can close it now. Nothing for a run that can't be named. */
export function closeRestNow(
  runKey: string,
  { rest, menge, cTime }: Pick<MakerRunOutcome, "rest" | "menge" | "cTime">,
): "ok" | "kein_empfaenger" | null {
  const run = parseMakerRunKey(runKey);
  if (!run) return null;
  const { exchange, symbol, seite: holdSide } = run;
  const request = { exchange, symbol, holdSide, cTime: cTime ?? null, menge: rest ?? menge, sofort: true };
  return dispatchCloseRequest(request) || closeUnseen(request) ? "ok" : "kein_empfaenger";
}

/**
 * What the user's word of a moment ago means for this end. It counts once. The rest of a close goes out by itself, but never
 * while an order may be left; what a purchase got is only told, as nobody has seen that size yet.
 */
export function takeCloseIntent(id: string, outcome: MakerRunOutcome): "close" | "tell" | null {
  const { leftAt: since } = runOf(id) ?? {};
  if (since) changeRun(id, { leftAt: undefined });
  if (outcome.aktion === "open") return isRecentEnd(outcome, since) ? "tell" : null;
  return isRecentAbortedClose(outcome, since) && !needsOrderCheck(outcome) ? "close" : null;
}
