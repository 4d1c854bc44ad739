import { isRecord } from "../../../src/page-api/is-record";
import { numberOf } from "../numbers";

/** A price and the quantity there: in contracts for OKX's swaps, else in coins. */
export type DepthLevel = [price: number, quantity: number];

/** Changes to an order book. A quantity of 0 removes the price from the book. */
export interface DepthDiff {
  /** The numbers of the first and the last update in this record, as the exchange counts them. */
  U: number;
  u: number;
  b: DepthLevel[];
  a: DepthLevel[];
}

export interface DepthSnapshot {
  lastUpdateId: number;
  bids: DepthLevel[];
  asks: DepthLevel[];
}

export function parseDepthDiff(value: unknown): DepthDiff | null {
  if (!isRecord(value)) return null;
  const [U, u] = [numberOf(value.U), numberOf(value.u)];
  if (!Number.isFinite(U) || !Number.isFinite(u)) return null;
  return { U, u, b: parseDepthLevels(value.b), a: parseDepthLevels(value.a) };
}

export function parseDepthSnapshot(value: unknown): DepthSnapshot | null {
  if (!isRecord(value)) return null;
  const lastUpdateId = numberOf(value.lastUpdateId);
  if (!Number.isFinite(lastUpdateId)) return null;
  return { lastUpdateId, bids: parseDepthLevels(value.bids), asks: parseDepthLevels(value.asks) };
}

/**
 * Reads a whole book or a change from a channel of OKX or Bitget. Bitget doesn't number its messages, so `U` and `u`
 * are NaN. Every comparison with NaN is false, so `OrderBookState` never finds a gap there.
 */
export const parseChannelDiff = ({ seqId, prevSeqId, bids, asks }: Record<string, unknown>): DepthDiff => ({
  U: numberOf(prevSeqId) + 1,
  u: numberOf(seqId),
  b: parseDepthLevels(bids),
  a: parseDepthLevels(asks),
});

export function parseDepthLevels(levels: unknown): DepthLevel[] {
  const parsed: DepthLevel[] = [];
  if (!Array.isArray(levels)) return parsed;
  for (const level of levels) {
    if (!Array.isArray(level)) continue;
    const price = numberOf(level[0]);
    const quantity = numberOf(level[1]);
    if (Number.isFinite(price) && Number.isFinite(quantity)) parsed.push([price, quantity]);
  }
  return parsed;
}
