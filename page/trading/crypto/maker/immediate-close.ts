import { dispatchCloseRequest } from "./close-requests";
import { closeUnseen } from "./close-unseen";
import { isRecentAbortedClose, type MakerRunOutcome, needsOrderCheck, parseMakerRunKey } from "./maker-runs";

/** By run key: when the user said that the rest is to be closed at the market price as soon as the run has stopped. */
export const immediateCloseIntents = new Map<string, number>();

/** Offers the rest of a closing run to whoever can close it now. Nothing for a run that can't be named. */
export function closeRestNow(runKey: string, { rest, menge, cTime }: MakerRunOutcome): "ok" | "kein_empfaenger" | null {
  const run = parseMakerRunKey(runKey);
  if (!run) return null;
  const { exchange, symbol, seite: holdSide } = run;
  const request = { exchange, symbol, holdSide, cTime: cTime ?? null, menge: rest ?? menge, sofort: true };
  return dispatchCloseRequest(request) || closeUnseen(request) ? "ok" : "kein_empfaenger";
}

/** Whether the user's word of a moment ago holds for this end. It counts once, and never while an order may be left. */
export function takeCloseIntent(runKey: string, outcome: MakerRunOutcome): boolean {
  const since = immediateCloseIntents.get(runKey);
  immediateCloseIntents.delete(runKey);
  return isRecentAbortedClose(outcome, since) && !needsOrderCheck(outcome);
}
