import type { CommandPlace } from "../../commands/running-commands";
import type { CloseRequest } from "../acts/closing-order";
import { accountOf } from "../sending/exchange-commands";
import { changeRun, isRecentAbortedClose, isRecentEnd, needsOrderCheck, parseMakerRunKey, runOf } from "./maker-runs";
import type { MakerRunOutcome } from "./run-types";

/** Where commands for the run's side go. */
export function placeOfRun(runKey: string): CommandPlace {
  const { exchange = "", symbol = "", seite: side = "" } = parseMakerRunKey(runKey) ?? {};
  return { account: accountOf(exchange), symbol, side };
}

/** To close what a run has left open. Null for one that can't be named. */
export function restRequest(
  runKey: string,
  { rest, menge, cTime }: Pick<MakerRunOutcome, "rest" | "menge" | "cTime">,
): CloseRequest | null {
  const { exchange, symbol, seite: holdSide } = parseMakerRunKey(runKey) ?? {};
  if (!exchange || !symbol || !holdSide) return null;
  return { exchange, symbol, holdSide, cTime: cTime ?? null, menge: rest ?? menge, sofort: true };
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
