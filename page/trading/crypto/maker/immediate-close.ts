import type { CommandPlace } from "../../commands/running-commands";
import type { CloseRequest } from "../acts/closing-order";
import { accountOf } from "../sending/exchange-commands";
import { changeRun, isRecentAbortedClose, isRecentEnd, needsOrderCheck, parseMakerRunKey, runOf } from "./maker-runs";
import type { MakerRunOutcome } from "./run-types";

/** Identifies the run's position, to find out whether another command is closing it. */
export function placeOfRun(runKey: string): CommandPlace {
  const { exchange = "", symbol = "", seite: side = "" } = parseMakerRunKey(runKey) ?? {};
  return { account: accountOf(exchange), symbol, side };
}

/** Returns a request that closes the rest of a run's amount at the market price. Null if `runKey` is invalid. */
export function restRequest(
  runKey: string,
  { rest, menge, cTime }: Pick<MakerRunOutcome, "rest" | "menge" | "cTime">,
): CloseRequest | null {
  const { exchange, symbol, seite: holdSide } = parseMakerRunKey(runKey) ?? {};
  if (!exchange || !symbol || !holdSide) return null;
  return { exchange, symbol, holdSide, cTime: cTime ?? null, menge: rest ?? menge, sofort: true };
}

/**
 * Call when a maker run has ended. If the user had asked to close the whole position shortly before the run's end,
 * returns what to do now:
 * - "close": close the rest of the amount that the run should have closed. This is never returned while an order of the
 *   run may still be in the market.
 * - "tell": tell the user how much of the position is still open. The run was opening or enlarging the position, so it
 *   may have bought or sold more coins after the user had asked to close everything.
 *
 * Later calls for the same run return null.
 */
export function takeCloseIntent(id: string, outcome: MakerRunOutcome): "close" | "tell" | null {
  const { leftAt: since } = runOf(id) ?? {};
  if (since) changeRun(id, { leftAt: undefined });
  if (outcome.aktion === "open") return isRecentEnd(outcome, since) ? "tell" : null;
  return isRecentAbortedClose(outcome, since) && !needsOrderCheck(outcome) ? "close" : null;
}
