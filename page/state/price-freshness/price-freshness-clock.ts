import { useSyncExternalStore } from "react";
import { type BridgeDataSnapshot, bridgeDataSnapshot, subscribeBridgeData } from "../accounts/bridge-data";
import { onBeat } from "../beat";
import { steadyNow, wallNow } from "../when";

const CLOCK_MS = 2000;

export interface FreshnessClock {
  readonly snapshot: BridgeDataSnapshot;
  /** The computer's time in ms. */
  readonly jetzt: number;
  readonly offline: boolean;
}

const views = new Set<() => void>();
let readAt = 0;
let value = read();
let end: (() => void) | null = null;

/**
 * Returns the time and the data that show whether prices are up to date. Renders the component again after each poll of
 * the server's account data, and every 2 s.
 */
export const useFreshnessClock = (): FreshnessClock => useSyncExternalStore(subscribeOnBeat, freshnessClock);

const subscribeOnBeat = onBeat(followFreshness);

/**
 * Calls `redraw` after each poll of the server's account data, and also every 2 s, because prices can become outdated
 * without a new answer. Returns a function that ends the subscription.
 */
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

/**
 * Returns the time and the server's account data as of the last update. All views use the same update, so that they
 * agree. Without a subscription to `followFreshness`, this function updates both itself if they are older than 2 s.
 */
export function freshnessClock(): FreshnessClock {
  if (end === null && steadyNow() - readAt > CLOCK_MS) value = read();
  return value;
}

function read(): FreshnessClock {
  readAt = steadyNow();
  return { snapshot: bridgeDataSnapshot(), jetzt: wallNow(), offline: navigator.onLine === false };
}
