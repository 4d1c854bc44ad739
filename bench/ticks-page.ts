import type { Tick } from "../src/page-api/types";
import type { Row } from "./row";

const TICKS = 2000;
const LISTENERS = 30;
const ROUNDS = 20;

export const row: Row = {
  name: "A second of 2,000 ticks for 30 views",
  unit: "ms",
  against: "a subscription at the host for each",
  async measure() {
    const host = new Set<(tick: Tick) => void>();
    // The main process copies each tick once for every callback.
    const push = (tick: Tick) => {
      for (const callback of host) callback(structuredClone(tick));
    };
    const onTick = (callback: (tick: Tick) => void) => {
      host.add(callback);
      return () => host.delete(callback);
    };
    Object.assign(globalThis, { window: { terminal: { bridge: { onTick } } } });
    const { addTickListener } = await import("../page/state/accounts/bridge-pushes");
    const figures = { value: best(addTickListener, push), baseline: best(onTick, push) };
    // Remove the simulated window, because the next rows need an environment without a page.
    Reflect.deleteProperty(globalThis, "window");
    return figures;
  },
};

function best(subscribe: (view: (tick: Tick) => void) => () => void, push: (tick: Tick) => void): number {
  const views = Array.from({ length: LISTENERS }, (_, at) => subscribe(viewOf(`S${at}`)));
  let least = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    const begin = performance.now();
    for (let at = 0; at < TICKS; at++)
      push({ connection_id: "c", symbol: `S${at % 100}`, bid: 1 + at, ask: 2 + at, time: at });
    least = Math.min(least, performance.now() - begin);
  }
  for (const end of views) end();
  return least;
}

/**
 * Returns a listener that does the same as the real views: it filters the ticks and remembers the price for the next
 * frame.
 */
function viewOf(symbol: string) {
  let last = 0;
  return (tick: Tick) => {
    if (tick.connection_id !== "c" || tick.symbol !== symbol || !(tick.bid > 0)) return;
    last = Math.max(last, tick.bid);
  };
}
