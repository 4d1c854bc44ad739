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
import { useReports } from "../../state/use-answer";
import { worldTime } from "../../state/when";
import { type BufferedLiquidation, KEPT_MS, LiquidationBuffer } from "./liquidation-buffer";

const PUBLISH_MS = 1000;

export type LiquidationLine = "opening" | "open" | "broken";

/** For each state of the stream: the key of the text that the panel shows. */
export const LINE_TEXTS: Readonly<Record<LiquidationLine, string>> = {
  opening: "app.loading",
  open: "liq.live",
  broken: "chart.streamDead",
};

interface Recorded {
  /** The symbol's liquidations from the server. Null until the server has answered. */
  points: readonly LiquidationPoint[] | null;
  /** The time of the server's last answer, in ms by `worldTime`. */
  answeredAt: number;
  /** False if a request has failed since the server's last answer. */
  isCurrent: boolean;
}

const NOTHING: Recorded = { points: null, answeredAt: 0, isCurrent: false };

export interface Liquidations {
  /** The liquidations of all symbols since the panel was opened. Each is removed after six hours at the latest. */
  market: readonly BufferedLiquidation[];
  /** The symbol's liquidations from the server and from the stream, oldest first. Null while they aren't known. */
  own: readonly LiquidationPoint[] | null;
  /** `own` contains all liquidations since this time, in ms by `worldTime`. */
  since: number;
  /** The state of the stream. Unless the stream is open, new liquidations are missing. */
  line: LiquidationLine;
}

/**
 * Receives the liquidations of all symbols, so that they are already there when the user changes the symbol. While the
 * panel is out of sight, they are still received, but the component isn't updated.
 */
export function useLiquidations(symbol: string, isInSight: boolean): Liquidations {
  const [buffer] = useState(() => new LiquidationBuffer());
  const [market, setMarket] = useState<readonly BufferedLiquidation[]>([]);
  const [line, setLine] = useState<LiquidationLine>("opening");
  const [openedAt, setOpenedAt] = useState(Number.POSITIVE_INFINITY);
  const isLive = line === "open";
  const recorded = useReports(hasLiquidationFeed(symbol) ? symbol : null, NOTHING, (tell) =>
    followRecentLiquidations(
      symbol,
      (points) => tell({ points, answeredAt: worldTime(), isCurrent: true }),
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

/**
 * Returns the time since which no liquidation is missing. Usually, this is six hours before the server's last answer:
 * the answer covers these hours, and the stream adds newer liquidations. But if there is no answer, or if a later
 * request failed and the stream was interrupted, only the liquidations since the stream opened (`openedAt`) are
 * complete.
 */
export const wholeSince = ({ points, answeredAt, isCurrent }: Recorded, openedAt: number): number =>
  isCurrent || (points && openedAt <= answeredAt) ? answeredAt - KEPT_MS : openedAt;

/**
 * Returns the liquidations of one symbol, oldest first. Null if there is no source for them, because an empty list
 * would mean that nothing was liquidated.
 */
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
