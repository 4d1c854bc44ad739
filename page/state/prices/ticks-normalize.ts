import { isPositive } from "../numbers";
import type { ServerTicks } from "../server/bridge-routes";

export interface BidAsk {
  bid: number;
  ask: number;
}

/** Returns the valid prices by symbol, in the order in which they were sent. The server sends a list or an object. */
export function normalizeTicks(ticks: ServerTicks | null | undefined): Map<string, BidAsk> {
  const prices = new Map<string, BidAsk>();
  if (!ticks || typeof ticks !== "object") return prices;
  const entries: Iterable<[unknown, Partial<BidAsk> | null]> = Array.isArray(ticks)
    ? ticks.map((tick) => [tick?.symbol, tick])
    : Object.entries(ticks);
  for (const [symbol, tick] of entries) {
    if (typeof symbol !== "string" || symbol === "" || !tick) continue;
    const { bid, ask } = tick;
    if (isPositive(bid) && isPositive(ask)) prices.set(symbol, { bid, ask });
  }
  return prices;
}
