import type { BridgeCallResult } from "../../../src/page-api/types";
import { isPositive } from "../numbers";
import type { BidAsk } from "./ticks-normalize";

/** Returns the margin that an order needs, in the account's currency. Null if the bridge program can't calculate it. */
export async function fetchMargin(
  connectionId: string,
  symbol: string,
  { volume, action }: { volume: number; action: "buy" | "sell" },
): Promise<number | null> {
  const margin = await read<{ margin?: unknown }>(() =>
    window.terminal?.bridge?.calcMargin?.({ connection_id: connectionId, symbol, volume, action }),
  );
  return isPositive(margin?.margin) ? margin.margin : null;
}

export async function fetchTick(connectionId: string, symbol: string): Promise<BidAsk | null> {
  const tick = await read<Partial<BidAsk>>(() =>
    window.terminal?.bridge?.tick?.({ connection_id: connectionId, symbol }),
  );
  return isPositive(tick?.bid) && isPositive(tick.ask) ? { bid: tick.bid, ask: tick.ask } : null;
}

/** Returns the result of a bridge call, or undefined after any error. */
async function read<T>(call: () => Promise<BridgeCallResult> | undefined): Promise<T | undefined> {
  try {
    const answer = await call();
    return answer?.ok === true ? (answer.result as T) : undefined;
  } catch {
    return undefined;
  }
}
