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
  /** What is open on that side now, in coins: of a closed position it is another one's. */
  size: number;
}

const ASKING: PositionLeft = { state: "asking", size: 0 };
const UNKNOWN: PositionLeft = { state: "unknown", size: 0 };

/**
 * What became of the position that a run was to close. How the run ended doesn't tell: a stop, a liquidation or another
 * order may have closed it meanwhile. Null for a run that was to open one, or did its work, unless `isAsked`.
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
    // What was known before the run's end says nothing of what is left now.
    let isNews = false;
    const ends = [
      subscribeCryptoPositions(
        (reply) => isNews && setLeft(positionLeft(reply, { symbol, holdSide, cTime: cTime ?? null })),
        exchange,
      ),
      subscribePositionsFeedStatus(({ state }) => {
        // Whoever wants out must not wait for an answer that doesn't come.
        if (state === "stale" || state === "unavailable") setLeft((last) => (last === ASKING ? UNKNOWN : last));
      }, exchange),
    ];
    isNews = true;
    refreshCryptoPositions(exchange);
    return endOfAll(ends);
  }, [runKey, isWanted, cTime, zeitMs]);
  return isWanted ? left : null;
}

/** What waits in orders is held too, and an incomplete list doesn't say that a position is gone. */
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
