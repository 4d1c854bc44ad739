import { useEffect, useState } from "react";
import { endOfAll } from "../../../state/end-of-all";
import type { CryptoPositionsReply } from "../../../state/server/crypto-types";
import { positionToClose } from "../acts/closing-order";
import {
  refreshCryptoPositions,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../positions/positions-feed";
import { parseMakerRunKey } from "./maker-runs";
import type { MakerRunOutcome } from "./run-types";

export interface PositionLeft {
  state: "asking" | "held" | "closed" | "unknown";
  /**
   * The number of coins that are open on this side now. If `state` is "closed", the position in question is gone, and
   * these coins belong to a position that was opened later.
   */
  size: number;
}

const ASKING: PositionLeft = { state: "asking", size: 0 };
const UNKNOWN: PositionLeft = { state: "unknown", size: 0 };

/**
 * Returns whether a position is still open after a maker run for it has ended. The run's outcome doesn't show this,
 * because a stop, a liquidation or another order may have closed the position. By default, answers only for a run that
 * should have closed the position and hasn't filled its amount, and returns null for all other runs. With `isAsked`,
 * answers for every run.
 */
export function usePositionLeft(
  runKey: string,
  { aktion, art, cTime, zeitMs }: MakerRunOutcome,
  isAsked: boolean,
): PositionLeft | null {
  const isWanted = isAsked || (aktion === "close" && art !== "gefuellt");
  const [left, setLeft] = useState(ASKING);
  useEffect(() => {
    const run = parseMakerRunKey(runKey);
    if (!run || !isWanted) return;
    const { exchange, symbol, seite: holdSide } = run;
    setLeft(ASKING);
    // Ignore the positions from before the end of the run, because they don't show what is left now.
    let isNews = false;
    const ends = [
      subscribeCryptoPositions(
        (reply) => isNews && setLeft(positionLeft(reply, { symbol, holdSide, cTime: cTime ?? null })),
        exchange,
      ),
      subscribePositionsFeedStatus(({ state }) => {
        // If the positions can't be loaded, stop waiting for them, so that the user can close the position now.
        if (state === "stale" || state === "unavailable") setLeft((last) => (last === ASKING ? UNKNOWN : last));
      }, exchange),
    ];
    isNews = true;
    refreshCryptoPositions(exchange);
    return endOfAll(ends);
  }, [runKey, isWanted, cTime, zeitMs]);
  return isWanted ? left : null;
}

/**
 * Returns whether the position is still open, and its size, including coins that are reserved by orders. If the
 * position isn't in the list and the list is incomplete, the state is "unknown".
 */
export function positionLeft(
  reply: Pick<CryptoPositionsReply, "futures"> | null,
  asked: Parameters<typeof positionToClose>[1],
): PositionLeft {
  const { positions, isIncomplete } = reply?.futures ?? {};
  const all = positions?.map((position) => ({ ...position, available: position.size }));
  const held = positionToClose(all, asked);
  if (held) return { state: "held", size: held.size };
  const other = positionToClose(all, { ...asked, cTime: null });
  return positions && !isIncomplete ? { state: "closed", size: other?.size ?? 0 } : UNKNOWN;
}
