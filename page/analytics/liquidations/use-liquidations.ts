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
import { worldTime } from "../../state/foreign-clock";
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
  symbol: string;
  points: readonly LiquidationPoint[];
  /** The server's last answer is still the newest word. */
  isCurrent: boolean;
}

export interface Liquidations {
  /** Of the whole market, since the panel stands there. */
  market: readonly BufferedLiquidation[];
  /** Of the symbol, oldest first; those of before from the server. Null while nobody tells of them. */
  own: readonly LiquidationPoint[] | null;
  /** Without an open line it isn't known what happens now. */
  line: LiquidationLine;
}

/** All liquidations, whatever the symbol: another one finds its own already there. Out of sight nothing is published. */
export function useLiquidations(symbol: string, isInSight: boolean): Liquidations {
  const [buffer] = useState(() => new LiquidationBuffer());
  const [market, setMarket] = useState<readonly BufferedLiquidation[]>([]);
  const [line, setLine] = useState<LiquidationLine>("opening");
  const isLive = line === "open";
  const [recorded, setRecorded] = useState<Recorded | null>(null);

  useEffect(() => {
    const ending = new AbortController();
    const take = (event: LiquidationEvent) => buffer.add(event);
    void subscribeLiquidations(take, ending.signal, (isOpen) => setLine(isOpen ? "open" : "broken"));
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

  useEffect(
    () =>
      hasLiquidationFeed(symbol)
        ? followRecentLiquidations(
            symbol,
            (points) => setRecorded({ symbol, points, isCurrent: true }),
            () => setRecorded((last) => last && { ...last, isCurrent: false }),
          )
        : undefined,
    [symbol],
  );

  const own = useMemo(
    () => ownLiquidations(symbol, market, recorded, isLive, worldTime()),
    [recorded, market, symbol, isLive],
  );
  return { market, own, line };
}

/** Those of one symbol, oldest first. Null where none are known and nobody could have told: that isn't a quiet market. */
export function ownLiquidations(
  symbol: string,
  market: readonly LiquidationEvent[],
  recorded: Recorded | null,
  isLive: boolean,
  now: number,
): readonly LiquidationPoint[] | null {
  const live = market.flatMap((event) => liquidationOn(symbol, event) ?? []);
  const before = recorded?.symbol === symbol ? recorded : null;
  if (isLive ? !before && live.length === 0 : !before?.isCurrent) return null;
  const known = new Set(live.map(liquidationKey));
  const others = before?.points.filter((point) => point.ts >= now - KEPT_MS && !known.has(liquidationKey(point))) ?? [];
  return [...others, ...live].sort((first, second) => first.ts - second.ts);
}
