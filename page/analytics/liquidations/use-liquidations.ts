import { useEffect, useMemo, useState } from "react";
import type { LiquidationEvent } from "../../feeds/liquidations/liquidation-stream";
import {
  hasLiquidationFeed,
  type LiquidationPoint,
  liquidationMatchesSymbol,
  subscribeLiquidations,
} from "../../feeds/liquidations/liquidations";
import { loadRecentLiquidations } from "../../feeds/zones/zones-snapshot";
import { keepAsking } from "../../state/poll";
import { type BufferedLiquidation, KEPT_MS, LiquidationBuffer } from "./liquidation-buffer";

const PUBLISH_MS = 1000;

export interface Liquidations {
  /** Of the whole market, since the panel stands there. */
  market: readonly BufferedLiquidation[];
  /** Of the symbol, oldest first; those of before from the server. */
  own: readonly LiquidationPoint[];
  /** False while the line is broken: what happens now is not known. */
  isLive: boolean;
}

/** All liquidations, whatever the symbol: another one finds its own already there. Out of sight nothing is published. */
export function useLiquidations(symbol: string, isInSight: boolean): Liquidations {
  const [buffer] = useState(() => new LiquidationBuffer());
  const [market, setMarket] = useState<readonly BufferedLiquidation[]>([]);
  const [isLive, setLive] = useState(true);
  const [before, setBefore] = useState<{ symbol: string; points: readonly LiquidationPoint[] } | null>(null);

  useEffect(() => {
    const ending = new AbortController();
    const take = (event: LiquidationEvent) => {
      buffer.add(event);
      setLive(true);
    };
    void subscribeLiquidations(take, ending.signal, () => setLive(false));
    return () => ending.abort();
  }, [buffer]);

  useEffect(() => {
    if (!isInSight) return;
    const publish = () => {
      const events = buffer.read(Date.now());
      if (events) setMarket(events);
    };
    publish();
    const timer = setInterval(publish, PUBLISH_MS);
    return () => clearInterval(timer);
  }, [buffer, isInSight]);

  useEffect(() => {
    if (!hasLiquidationFeed(symbol)) return;
    const ending = new AbortController();
    const giveUp = keepAsking(
      () => loadRecentLiquidations(symbol, ending.signal),
      (points) => setBefore({ symbol, points }),
    );
    return () => {
      giveUp();
      ending.abort();
    };
  }, [symbol]);

  const own = useMemo(() => {
    const live = market.filter((event) => liquidationMatchesSymbol(event, symbol));
    const known = new Set(live.map(keyOf));
    const oldest = Date.now() - KEPT_MS;
    const points = before?.symbol === symbol ? before.points : [];
    return [...points.filter((point) => point.ts >= oldest && !known.has(keyOf(point))), ...live];
  }, [before, market, symbol]);
  return { market, own, isLive };
}

/** The server heard the newest ones too. */
const keyOf = ({ ts, price, side }: LiquidationPoint) => `${ts}:${price}:${side}`;
