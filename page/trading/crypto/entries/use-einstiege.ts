import { useEffect, useMemo, useState } from "react";
import { shallow } from "zustand/shallow";
import { allPositions } from "../positions/position-figures";
import { subscribeCryptoPositions } from "../positions/positions-feed";
import { entriesNow, type SideSizes, sideSizes } from "./entries";
import { type EinstiegeStand, einstiegeFeedKey, LOADING, refreshEinstiege, subscribeEinstiege } from "./entries-feed";

/** The fills that a pair's open positions are made of, without what was closed a moment ago. */
export function useEinstiege(
  exchange: string | null | undefined,
  symbol: string | null | undefined,
  enabled = true,
): EinstiegeStand {
  const wanted = enabled && symbol ? einstiegeFeedKey(exchange, symbol) : null;
  const [followed, setFollowed] = useState<Followed>({ wanted: null, stand: LOADING, sizes: null });

  useEffect(() => {
    if (wanted === null || !symbol) return;
    const change = (patch: Partial<Followed>) =>
      setFollowed((last) => ({
        ...(last.wanted === wanted ? last : { stand: LOADING, sizes: null }),
        ...patch,
        wanted,
      }));
    let told: SideSizes | null = null;
    let hasSizes = false;
    const ends = [
      subscribeEinstiege(exchange, symbol, (stand) => change({ stand })),
      subscribeCryptoPositions((reply) => {
        const positions = allPositions(reply);
        const sizes = positions ? sideSizes(positions, symbol) : null;
        if (shallow(sizes, told)) return;
        told = sizes;
        change({ sizes });
        if (hasSizes) refreshEinstiege(exchange, symbol);
        hasSizes = true;
      }, exchange),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [exchange, symbol, wanted]);

  const { stand, sizes } = followed;
  const [long, short] = [sizes?.long, sizes?.short];
  const now = useMemo(
    () =>
      stand.art === "da" && long !== undefined && short !== undefined
        ? { ...stand, antwort: entriesNow(stand.antwort, { long, short }) }
        : stand,
    [stand, long, short],
  );
  // What was told of another pair is nothing that is known of this one.
  return followed.wanted === wanted ? now : LOADING;
}

interface Followed {
  wanted: string | null;
  stand: EinstiegeStand;
  sizes: SideSizes | null;
}
