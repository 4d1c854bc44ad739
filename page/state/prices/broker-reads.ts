import type { BridgeCallResult } from "../../../src/page-api/types";
import { isRecord } from "../storage/create-store";
import type { BidAsk } from "./ticks-normalize";

/** The order's margin in the account's currency; null when the bridge cannot tell. */
export async function fetchMargin(
  connectionId: string,
  symbol: string,
  { volume, action }: { volume: number; action: "buy" | "sell" },
): Promise<number | null> {
  const margin = await read<{ margin?: unknown }>(() =>
    window.terminal?.bridge?.calcMargin?.({ connection_id: connectionId, symbol, volume, action }),
  );
  return isAboveZero(margin?.margin) ? margin.margin : null;
}

export async function fetchTick(connectionId: string, symbol: string): Promise<BidAsk | null> {
  const tick = await read<Partial<BidAsk>>(() =>
    window.terminal?.bridge?.tick?.({ connection_id: connectionId, symbol }),
  );
  return isAboveZero(tick?.bid) && isAboveZero(tick.ask) ? { bid: tick.bid, ask: tick.ask } : null;
}

/** A closed deal as the bridge describes it. */
export type MtDeal = Record<string, unknown>;

export interface DealsResult {
  deals: MtDeal[];
  truncated: boolean;
  /** "no_bridge", "deals_failed" or the bridge's own text. */
  error: string | null;
}

export async function loadHistoryDeals(connectionId: string, days?: number): Promise<DealsResult> {
  const failed = (error: string): DealsResult => ({ deals: [], truncated: false, error });
  const bridge = window.terminal?.bridge;
  if (!bridge?.historyDeals) return failed("no_bridge");
  try {
    const answer = await bridge.historyDeals({ connection_id: connectionId, ...(days ? { days } : {}) });
    if (answer.ok !== true) return failed(answer.error || "deals_failed");
    const { deals, truncated } = answer.result as { deals?: unknown; truncated?: unknown };
    const list = deals ?? [];
    if (!Array.isArray(list) || !list.every(isRecord)) return failed("deals_failed");
    return { deals: list, truncated: Boolean(truncated), error: null };
  } catch (error) {
    return failed(errorText(error));
  }
}

export function errorText(error: unknown): string {
  if (typeof error === "string") return error;
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === "string" && message !== "" ? message : "unknown_error";
}

/** The result of a bridge call, or nothing for whatever went wrong with it. */
async function read<T>(call: () => Promise<BridgeCallResult> | undefined): Promise<T | undefined> {
  try {
    const answer = await call();
    return answer?.ok === true ? (answer.result as T) : undefined;
  } catch {
    return undefined;
  }
}

const isAboveZero = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value > 0;
