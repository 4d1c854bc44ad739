import { useEffect, useMemo, useState } from "react";
import type { LiquidationEvent } from "../../feeds/liquidations/liquidation-stream";
import {
  hasLiquidationFeed,
  type LiquidationPoint,
  liquidationKey,
  liquidationOn,
  subscribeLiquidations,
} from "../../feeds/liquidations/liquidations";
import { followRecentLiquidations } from "../../feeds/liquidations/recent-liquidations";
import { useTold } from "../../state/use-answer";
import { worldTime } from "../../state/when";
import { type BufferedLiquidation, KEPT_MS, LiquidationBuffer } from "./liquidation-buffer";

const PUBLISH_MS = 1000;

export type LiquidationLine = "opening" | "open" | "broken";

/** What a panel says of it. */
export const LINE_TEXTS: Readonly<Record<LiquidationLine, string>> = {
  opening: "app.loading",
  open: "liq.live",
  broken: "chart.streamDead",
};

interface Recorded {
  /** Null until the server has told any. */
  points: readonly LiquidationPoint[] | null;
  /** When it told them last. */
  toldAt: number;
  /** The server's last answer is still the newest word. */
  isCurrent: boolean;
}

const NOTHING: Recorded = { points: null, toldAt: 0, isCurrent: false };

export interface Liquidations {
  /** Of the whole market, since the panel stands there. */
  market: readonly BufferedLiquidation[];
  /** Of the symbol, oldest first; those of before from the server. Null while nobody tells of them. */
  own: readonly LiquidationPoint[] | null;
  /** From when on these are all (a `worldTime`). */
  since: number;
  /** Without an open line it isn't known what happens now. */
  line: LiquidationLine;
}

/** All liquidations, whatever the symbol: another one finds its own already there. Out of sight nothing is published. */
export function useLiquidations(symbol: string, isInSight: boolean): Liquidations {
  const [buffer] = useState(() => new LiquidationBuffer());
  const [market, setMarket] = useState<readonly BufferedLiquidation[]>([]);
  const [line, setLine] = useState<LiquidationLine>("opening");
  const [openedAt, setOpenedAt] = useState(Number.POSITIVE_INFINITY);
  const isLive = line === "open";
  const recorded = useTold(hasLiquidationFeed(symbol) ? symbol : null, NOTHING, (tell) =>
    followRecentLiquidations(
      symbol,
      (points) => tell({ points, toldAt: worldTime(), isCurrent: true }),
      () => tell({ isCurrent: false }),
    ),
  );

  useEffect(() => {
    const ending = new AbortController();
    const take = (event: LiquidationEvent) => buffer.add(event);
    void subscribeLiquidations(take, ending.signal, (isOpen) => {
      setLine(isOpen ? "open" : "broken");
      setOpenedAt((last) => (isOpen ? Math.min(last, worldTime()) : Number.POSITIVE_INFINITY));
    });
    return () => ending.abort();
  }, [buffer]);

  useEffect(() => {
    if (!isInSight) return;
    const publish = () => {
      const events = buffer.read(worldTime());
      if (events) setMarket(events);
    };
    publish();
    const timer = setInterval(publish, PUBLISH_MS);
    return () => clearInterval(timer);
  }, [buffer, isInSight]);

  const own = useMemo(
    () => ownLiquidations(symbol, market, recorded, isLive, worldTime()),
    [recorded, market, symbol, isLive],
  );
  return { market, own, since: wholeSince(recorded, openedAt), line };
}

/** The server's record reaches back for hours. It holds for as long as it is renewed, or the line has been open since. */
export const wholeSince = ({ points, toldAt, isCurrent }: Recorded, openedAt: number): number =>
  isCurrent || (points && openedAt <= toldAt) ? toldAt - KEPT_MS : openedAt;

/** Those of one symbol, oldest first. Null where none are known and nobody could have told: that isn't a quiet market. */
export function ownLiquidations(
  symbol: string,
  market: readonly LiquidationEvent[],
  { points, isCurrent }: Recorded,
  isLive: boolean,
  now: number,
): readonly LiquidationPoint[] | null {
  const live = market.flatMap((event) => liquidationOn(symbol, event) ?? []);
  if (isLive ? !points && live.length === 0 : !isCurrent) return null;
  const known = new Set(live.map(liquidationKey));
  const others = points?.filter((point) => point.ts >= now - KEPT_MS && !known.has(liquidationKey(point))) ?? [];
  return [...others, ...live].sort((first, second) => first.ts - second.ts);
}
