import { soonOrFailed } from "../../state/server/api-client";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { allPositions } from "../crypto/positions/position-figures";
import { readCryptoPositions } from "../crypto/positions/positions-feed";
import { dispatchCloseRequest } from "./close-requests";
import { isRecentAbortedClose, type MakerRunOutcome, needsOrderCheck, parseMakerRunKey } from "./maker-runs";

/** By run key: when the user said that the rest is to be closed at the market price as soon as the run has stopped. */
export const immediateCloseIntents = new Map<string, number>();

/** Offers the rest of a closing run to whoever can close it now. Nothing for a run that can't be named. */
export function closeRestNow(runKey: string, { rest, menge, cTime }: MakerRunOutcome): "ok" | "kein_empfaenger" | null {
  const run = parseMakerRunKey(runKey);
  if (!run) return null;
  const { exchange, symbol, seite: holdSide } = run;
  const isTaken = dispatchCloseRequest({
    exchange,
    symbol,
    holdSide,
    cTime: cTime ?? null,
    menge: rest ?? menge,
    sofort: true,
  });
  return isTaken ? "ok" : "kein_empfaenger";
}

/** Whether the account says that the position is no more. Nobody closes a later one in its place. */
export async function isPositionGone(runKey: string, { cTime }: MakerRunOutcome): Promise<boolean> {
  const run = parseMakerRunKey(runKey);
  if (!run || (cTime ?? null) === null) return false;
  const account = await soonOrFailed(readCryptoPositions(run.exchange)).catch(() => null);
  const positions = allPositions(account);
  const isIt = ({ symbol, holdSide, cTime: opened }: CryptoPosition) =>
    symbol === run.symbol && holdSide === run.seite && String(opened) === String(cTime);
  return Array.isArray(positions) && !positions.some(isIt);
}

/** Whether the user's word of a moment ago holds for this end. It counts once, and never while an order may be left. */
export function takeCloseIntent(runKey: string, outcome: MakerRunOutcome): boolean {
  const since = immediateCloseIntents.get(runKey);
  immediateCloseIntents.delete(runKey);
  return isRecentAbortedClose(outcome, since) && !needsOrderCheck(outcome);
}
