import { useSyncExternalStore } from "react";
import type { Tick } from "../../../src/page-api/types";
import { addTickListener } from "../accounts/bridge-pushes";
import { quoteKey } from "../accounts/mt-position";
import { endOfAll } from "../end-of-all";
import { steadyNow } from "../when";
import { computePriceFreshness } from "./price-freshness";
import { followFreshness, freshnessClock } from "./price-freshness-clock";
import { type FreshnessState, STILL_AFTER_S } from "./price-freshness-server";

/** Of markets that the server calls closed: their last price, and when it became another one, by `steadyNow`. */
const closed = new Map<string, { bid: number; ask: number; movedAt: number }>();

/**
 * Whether a market of an account rests: one answer for all views. The server goes by a calendar, and some brokers trade
 * gold at weekends: only a price that goes on moving knows better.
 */
export function marketRests(connectionId: string, symbol: string): boolean {
  const { movedAt = Number.NEGATIVE_INFINITY } = closed.get(quoteKey(connectionId, symbol)) ?? {};
  return told(connectionId, symbol) === "markt_zu" && steadyNow() - movedAt >= STILL_AFTER_S * 1000;
}

function told(connectionId: string, symbol: string): FreshnessState {
  const { snapshot, jetzt, offline } = freshnessClock();
  return computePriceFreshness(snapshot, connectionId, symbol, jetzt, offline).zustand;
}

/** Renders the view only when a market begins or ends to rest. */
export const useMarketRests = (connectionId: string | null, symbol: string): boolean =>
  useSyncExternalStore(followMarkets, () => connectionId !== null && marketRests(connectionId, symbol));

/** Calls back whenever markets are to be judged anew. */
export const followMarkets = (redraw: () => void): (() => void) =>
  endOfAll([followFreshness(redraw), addTickListener(hear)]);

function hear({ connection_id, symbol, bid, ask }: Tick): void {
  const state = told(connection_id, symbol);
  const key = quoteKey(connection_id, symbol);
  const last = closed.get(key);
  if (state === "frisch") closed.delete(key);
  if (state !== "markt_zu" || (last?.bid === bid && last.ask === ask)) return;
  // The first one may be the last before the close.
  closed.set(key, { bid, ask, movedAt: last ? steadyNow() : Number.NEGATIVE_INFINITY });
}
