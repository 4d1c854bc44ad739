import { useEffect, useState } from "react";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import {
  refreshCryptoPositions,
  subscribeCryptoPositions,
  subscribePositionsFeedStatus,
} from "../crypto/positions/positions-feed";
import { positionToClose } from "../crypto/sending/close-order";
import { type MakerRunOutcome, parseMakerRunKey } from "./maker-runs";

export type PositionLeft = "asking" | "held" | "closed" | "unknown";

/**
 * What became of the position that a run was to close. How the run ended doesn't tell: a stop, a liquidation or another
 * order may have closed it meanwhile. Null for a run that was to open one, or did its work.
 */
export function usePositionLeft(runKey: string, { aktion, art, cTime, zeitMs }: MakerRunOutcome): PositionLeft | null {
  const isWanted = aktion === "close" && art !== "gefuellt";
  const [left, setLeft] = useState<PositionLeft>("asking");
  useEffect(() => {
    const run = parseMakerRunKey(runKey);
    if (!run || !isWanted) return;
    const { exchange, symbol, seite: holdSide } = run;
    setLeft("asking");
    // What was known before the run's end says nothing of what is left now.
    let isNews = false;
    const leave = [
      subscribeCryptoPositions(
        (reply) => isNews && setLeft(positionLeft(reply, { symbol, holdSide, cTime: cTime ?? null })),
        exchange,
      ),
      subscribePositionsFeedStatus(({ state }) => {
        // Whoever wants out must not wait for an answer that doesn't come.
        if (state === "stale" || state === "unavailable") setLeft((last) => (last === "asking" ? "unknown" : last));
      }, exchange),
    ];
    isNews = true;
    refreshCryptoPositions(exchange);
    return () => {
      for (const end of leave) end();
    };
  }, [runKey, isWanted, cTime, zeitMs]);
  return isWanted ? left : null;
}

/** What waits in orders is held too, and an incomplete list doesn't say that a position is gone. */
export function positionLeft(
  reply: Pick<CryptoPositionsReply, "futures"> | null,
  asked: Parameters<typeof positionToClose>[1],
): Exclude<PositionLeft, "asking"> {
  const { positions, isIncomplete } = reply?.futures ?? {};
  const all = positions?.map((position) => ({ ...position, available: position.size }));
  if (positionToClose(all, asked)) return "held";
  return positions && !isIncomplete ? "closed" : "unknown";
}
