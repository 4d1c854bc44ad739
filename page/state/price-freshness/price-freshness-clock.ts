import { useSyncExternalStore } from "react";
import { type BridgeDataSnapshot, bridgeDataSnapshot, subscribeBridgeData } from "../accounts/bridge-data";
import { onBeat } from "../beat";
import { steadyNow, wallNow } from "../when";

const CLOCK_MS = 2000;

export interface FreshnessClock {
  readonly snapshot: BridgeDataSnapshot;
  /** ms */
  readonly jetzt: number;
  readonly offline: boolean;
}

const views = new Set<() => void>();
let readAt = 0;
let value = read();
let end: (() => void) | null = null;

/** One clock for every view that judges prices: they are judged anew at each poll and every two seconds. */
export const useFreshnessClock = (): FreshnessClock => useSyncExternalStore(subscribeOnBeat, freshnessClock);

const subscribeOnBeat = onBeat(followFreshness);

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
export function freshnessClock(): FreshnessClock {
  if (end === null && steadyNow() - readAt > CLOCK_MS) value = read();
  return value;
}

function read(): FreshnessClock {
  readAt = steadyNow();
  return { snapshot: bridgeDataSnapshot(), jetzt: wallNow(), offline: navigator.onLine === false };
}
