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
  /** The number of coins that are open on this side now. If `state` is "closed", they belong to a later position. */
  size: number;
}

const ASKING: PositionLeft = { state: "asking", size: 0 };
const UNKNOWN: PositionLeft = { state: "unknown", size: 0 };

/**
 * Returns what became of the position that a maker run was to close. The run's outcome doesn't show this, because a
 * stop, a liquidation or another order may have closed the position. Returns null if the run was to open a position, or
 * if the run has filled its amount. If `isAsked` is true, returns the position's state after such runs, too.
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
 * Returns what is left of the position, including the part that is reserved by orders. If the position isn't in the
 * list and the list is incomplete, the state is unknown.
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
