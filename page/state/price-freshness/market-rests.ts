import { useSyncExternalStore } from "react";
import type { Tick } from "../../../src/page-api/types";
import { addTickListener } from "../accounts/bridge-pushes";
import { quoteKey } from "../accounts/mt-position";
import { steadyNow } from "../steady-clock";
import { computePriceFreshness } from "./price-freshness";
import { followFreshness, freshnessClock } from "./price-freshness-clock";
import { STILL_AFTER_S } from "./price-freshness-server";

interface ClosedMarket {
  bid: number;
  ask: number;
  /** When its price last became another one, by `steadyNow`. */
  movedAt: number;
}

/** By the server's check, as far as somebody has asked. */
const closed = new Map<string, ClosedMarket>();

/**
 * Whether a market of an account rests: one answer for all views. The server goes by a calendar, and some brokers trade
 * gold at weekends: only a price that goes on moving knows better.
 */
export function marketRests(connectionId: string, symbol: string): boolean {
  const key = quoteKey(connectionId, symbol);
  const { snapshot, jetzt, offline } = freshnessClock();
  if (computePriceFreshness(snapshot, connectionId, symbol, jetzt, offline).zustand !== "markt_zu") {
    closed.delete(key);
    return false;
  }
  const market = closed.get(key) ?? { bid: 0, ask: 0, movedAt: Number.NEGATIVE_INFINITY };
  closed.set(key, market);
  return steadyNow() - market.movedAt >= STILL_AFTER_S * 1000;
}

/** Renders the view only when a market begins or ends to rest. */
export const useMarketRests = (connectionId: string | null, symbol: string): boolean =>
  useSyncExternalStore(followMarkets, () => connectionId !== null && marketRests(connectionId, symbol));

/** Calls back whenever markets are to be judged anew. */
export function followMarkets(redraw: () => void): () => void {
  const ends = [followFreshness(redraw), addTickListener(hear)];
  return () => {
    for (const end of ends) end();
  };
}

function hear({ connection_id, symbol, bid, ask }: Tick): void {
  const market = closed.size > 0 && closed.get(quoteKey(connection_id, symbol));
  if (!market || (bid === market.bid && ask === market.ask)) return;
  // The first one may be the last before the close.
  if (market.bid > 0) market.movedAt = steadyNow();
  market.bid = bid;
  market.ask = ask;
}
