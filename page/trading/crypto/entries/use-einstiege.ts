import { useMemo } from "react";
import { shallow } from "zustand/shallow";
import { endOfAll } from "../../../state/end-of-all";
import { useReports } from "../../../state/use-answer";
import { allPositions } from "../positions/position-figures";
import { subscribeCryptoPositions } from "../positions/positions-feed";
import { entriesNow, type SideSizes, sideSizes } from "./entries";
import { type EinstiegeStand, einstiegeFeedKey, LOADING, refreshEinstiege, subscribeEinstiege } from "./entries-feed";

/** Returns the fills that opened or enlarged a pair's positions. Coins that have been closed again are subtracted. */
export function useEinstiege(
  exchange: string | null | undefined,
  symbol: string | null | undefined,
  enabled = true,
): EinstiegeStand {
  const wanted = enabled && symbol ? einstiegeFeedKey(exchange, symbol) : null;
  const { stand, sizes } = useReports(wanted, NOTHING, (tell) => {
    if (!symbol) return;
    let told: SideSizes | null = null;
    let hasSizes = false;
    return endOfAll([
      subscribeEinstiege(exchange, symbol, (now) => tell({ stand: now })),
      subscribeCryptoPositions((reply) => {
        const positions = allPositions(reply);
        const now = positions ? sideSizes(positions, symbol) : null;
        if (shallow(now, told)) return;
        told = now;
        tell({ sizes: now });
        if (hasSizes) refreshEinstiege(exchange, symbol);
        hasSizes = true;
      }, exchange),
    ]);
  });
  const [long, short] = [sizes?.long, sizes?.short];
  return useMemo(
    () =>
      stand.art === "da" && long !== undefined && short !== undefined
        ? { ...stand, antwort: entriesNow(stand.antwort, { long, short }) }
        : stand,
    [stand, long, short],
  );
}

const NOTHING: { stand: EinstiegeStand; sizes: SideSizes | null } = { stand: LOADING, sizes: null };
