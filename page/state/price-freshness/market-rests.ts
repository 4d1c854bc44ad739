import { useSyncExternalStore } from "react";
import type { Tick } from "../../../src/page-api/types";
import { addTickListener } from "../accounts/bridge-pushes";
import { quoteKey } from "../accounts/mt-position";
import { endOfAll } from "../end-of-all";
import { steadyNow } from "../when";
import { computePriceFreshness } from "./price-freshness";
import { followFreshness, freshnessClock } from "./price-freshness-clock";
import { type FreshnessState, STILL_AFTER_S } from "./price-freshness-server";

/** The last price of each market that the server calls closed, and when it last changed, as a `steadyNow` time. */
const closed = new Map<string, { bid: number; ask: number; movedAt: number }>();

/**
 * Returns true if the symbol's market is closed at the account's broker. The server only knows the usual trading hours,
 * but some brokers trade gold at weekends. So a market whose price keeps changing counts as open.
 */
export function isMarketClosed(connectionId: string, symbol: string): boolean {
  const { movedAt = Number.NEGATIVE_INFINITY } = closed.get(quoteKey(connectionId, symbol)) ?? {};
  return stateOf(connectionId, symbol) === "markt_zu" && steadyNow() - movedAt >= STILL_AFTER_S * 1000;
}

function stateOf(connectionId: string, symbol: string): FreshnessState {
  const { snapshot, jetzt, offline } = freshnessClock();
  return computePriceFreshness(snapshot, connectionId, symbol, jetzt, offline).zustand;
}

/** Returns true while the symbol's market is closed at the account's broker. Renders again only when this changes. */
export const useIsMarketClosed = (connectionId: string | null, symbol: string): boolean =>
  useSyncExternalStore(followMarkets, () => connectionId !== null && isMarketClosed(connectionId, symbol));

/** Calls `redraw` whenever a market may have opened or closed. Returns a function that ends the subscription. */
export const followMarkets = (redraw: () => void): (() => void) =>
  endOfAll([followFreshness(redraw), addTickListener(hear)]);

function hear({ connection_id, symbol, bid, ask }: Tick): void {
  // MetaTrader sends zeros until it has a price. Ignore these zeros, so that the first real price doesn't
  // count as a change.
  if (!(bid > 0 && ask > 0)) return;
  const state = stateOf(connection_id, symbol);
  const key = quoteKey(connection_id, symbol);
  const last = closed.get(key);
  if (state === "frisch") closed.delete(key);
  if (state !== "markt_zu" || (last?.bid === bid && last.ask === ask)) return;
  // The first price in a closed market may still be the last price from before the close, so it isn't a change.
  closed.set(key, { bid, ask, movedAt: last ? steadyNow() : Number.NEGATIVE_INFINITY });
}
