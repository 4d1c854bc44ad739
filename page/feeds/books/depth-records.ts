import { isRecord } from "../../../src/page-api/is-record";
import { numberOf } from "../numbers";

/** [price, quantity in coins] */
export type DepthLevel = [price: number, quantity: number];

/** What changed in a full book; a quantity of 0 takes its price out. */
export interface DepthDiff {
  /** The first and the last of the updates in it, as the exchange numbers them. */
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
 * What a channel of OKX or Bitget says of a book, whole or changed. Bitget doesn't number it: then any follows the one
 * before, as no comparison holds for a number that is none.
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
