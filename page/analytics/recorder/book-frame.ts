import { isRecord } from "../../../src/page-api/is-record";
import { numberOf } from "../../feeds/numbers";
import type { BookSnapshot } from "../../feeds/streams/books";
import { isPositive } from "../../state/numbers";

export const FRAME_LEVELS_PER_SIDE = 50;

export interface FrameLevel {
  price: number;
  /** The quantity in coins. */
  volume: number;
  side: "bid" | "ask";
}

/** The best levels of an order book at one moment. */
export interface BookFrame {
  /** The time in ms. */
  ts: number;
  mid: number;
  /** Bids first, then asks. Each side begins with its best price. */
  levels: FrameLevel[];
}

/** Converts a live order book into the form in which it is recorded. Returns null if the book has no levels. */
export function frameOf({ bids, asks, ts }: BookSnapshot, now: number): BookFrame | null {
  const [bid, ask] = [bids[0]?.price, asks[0]?.price];
  const mid = bid !== undefined && ask !== undefined ? (bid + ask) / 2 : (bid ?? ask);
  const levels: FrameLevel[] = [];
  for (const [side, of] of [
    ["bid", bids],
    ["ask", asks],
  ] as const)
    for (const { price, volume } of of.slice(0, FRAME_LEVELS_PER_SIDE))
      if (volume > 0) levels.push({ price, volume, side });
  return mid === undefined || levels.length === 0 ? null : { ts: ts || now, mid, levels };
}

/** Parses an order book that the server has recorded: {ts, mid, b, a}, with levels of [price, quantity]. */
export function parseServerBookFrame(raw: unknown): BookFrame | null {
  if (!isRecord(raw)) return null;
  const [ts, mid] = [numberOf(raw.ts), numberOf(raw.mid)];
  if (!isPositive(ts) || !isPositive(mid)) return null;
  const levels = [...levelsOf(raw.b, "bid"), ...levelsOf(raw.a, "ask")];
  return levels.length > 0 ? { ts, mid, levels } : null;
}

function levelsOf(side: unknown, name: FrameLevel["side"]): FrameLevel[] {
  if (!Array.isArray(side)) return [];
  return side.slice(0, FRAME_LEVELS_PER_SIDE).flatMap((level) => {
    const [price, volume] = Array.isArray(level) ? [numberOf(level[0]), numberOf(level[1])] : [0, 0];
    return isPositive(price) && isPositive(volume) ? [{ price, volume, side: name }] : [];
  });
}
