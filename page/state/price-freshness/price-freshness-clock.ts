import { useSyncExternalStore } from "react";
import { type BridgeDataSnapshot, bridgeDataSnapshot, subscribeBridgeData } from "../accounts/bridge-data";
import { onBeat } from "../beat";
import { steadyTimeOf } from "../steady-clock";
import { computePriceFreshness } from "./price-freshness";

const CLOCK_MS = 2000;
/** A price that moves is not shut out by each check of a calendar that is wrong. */
const MOVES_ON_MS = 5000;

export interface FreshnessClock {
  readonly snapshot: BridgeDataSnapshot;
  /** ms */
  readonly jetzt: number;
  readonly offline: boolean;
}

const views = new Set<() => void>();
let value = read();
let end: (() => void) | null = null;

/** One clock for every view that judges prices: they are judged anew at each poll and every two seconds. */
export const useFreshnessClock = (): FreshnessClock => useSyncExternalStore(subscribeOnBeat, current);

const subscribeOnBeat = onBeat(followFreshness);

/**
 * Whether a market of an account rests, by the server's check: one answer for all views. Only a price that has moved since
 * that check, a moment of `steadyNow`, knows better.
 */
export function marketRests(connectionId: string, symbol: string, movedAt = Number.NEGATIVE_INFINITY): boolean {
  const { snapshot, jetzt, offline } = current();
  const { zustand, standS } = computePriceFreshness(snapshot, connectionId, symbol, jetzt, offline);
  return zustand === "markt_zu" && movedAt + MOVES_ON_MS <= steadyTimeOf(jetzt) - (standS ?? 0) * 1000;
}

/** Renders the view only when a market begins or ends to rest. */
export const useMarketRests = (connectionId: string | null, symbol: string): boolean =>
  useSyncExternalStore(followFreshness, () => connectionId !== null && marketRests(connectionId, symbol));

/** Calls back whenever prices are to be judged anew. */
export function followFreshness(redraw: () => void): () => void {
  views.add(redraw);
  end ??= start();
  return () => {
    views.delete(redraw);
    if (views.size > 0) return;
    end?.();
    end = null;
  };
}

function start(): () => void {
  const unsubscribe = subscribeBridgeData(tick);
  const timer = setInterval(tick, CLOCK_MS);
  tick();
  return () => {
    unsubscribe();
    clearInterval(timer);
  };
}

function tick(): void {
  value = read();
  for (const redraw of views) redraw();
}

/** While the clock stands, the first view to come must not judge by the time at which it stopped. */
function current(): FreshnessClock {
  if (end === null && Math.abs(Date.now() - value.jetzt) > CLOCK_MS) value = read();
  return value;
}

function read(): FreshnessClock {
  return { snapshot: bridgeDataSnapshot(), jetzt: Date.now(), offline: navigator.onLine === false };
}
