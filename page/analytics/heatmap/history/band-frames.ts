import { isRecord } from "../../../../src/page-api/is-record";
import { numberOf } from "../../../feeds/numbers";
import { isPositive } from "../../../state/numbers";
import { DAY_MS, HEATMAP_MAX_LOOKBACK_MS, type HeatmapView, heatmapTimeWindow } from "../view/heatmap-view";
import { type LoadedSpan, missingSpan, type Span } from "./loaded-spans";

/** Orders further away from the mid price than this, in percent, are dropped from a recorded order book. */
export const BAND_FRAME_WINDOW_PCT = 12;
const MINUTE_MS = 60_000;

/** Price, quantity in coins, next price, next quantity and so on. Objects would need ten times the memory. */
export type Levels = Float32Array;

/** An order book at one moment, grouped into price bands. */
export interface BandFrame {
  /** The time in ms. */
  ts: number;
  mid: number;
  b: Levels;
  a: Levels;
}

export function parseBandFrame(raw: unknown): BandFrame | null {
  if (!isRecord(raw)) return null;
  const [ts, mid] = [numberOf(raw.ts), numberOf(raw.mid)];
  if (!isPositive(ts) || !isPositive(mid)) return null;
  const [b, a] = [levelsNear(raw.b, mid), levelsNear(raw.a, mid)];
  return b.length + a.length > 0 ? { ts, mid, b, a } : null;
}

function levelsNear(side: unknown, mid: number): Levels {
  const reach = (BAND_FRAME_WINDOW_PCT / 100) * mid;
  const kept: number[] = [];
  for (const level of Array.isArray(side) ? side : []) {
    if (!Array.isArray(level) || level.length < 2) continue;
    const [price, quantity] = [numberOf(level[0]), numberOf(level[1])];
    if (isPositive(quantity) && price >= mid - reach && price <= mid + reach) kept.push(price, quantity);
  }
  return Float32Array.from(kept);
}

export const flatLevels = (levels: readonly (readonly [number, number])[]): Levels => Float32Array.from(levels.flat());

export interface BandHistoryRange extends Span {
  resolution: "1m" | "1h";
}

/** The time between two recorded order books, in ms. */
export const RESOLUTION_MS = { "1m": MINUTE_MS, "1h": 60 * MINUTE_MS } as const;

const BREAK_MS = 2 * MINUTE_MS;

const resolutionFor = (spanMs: number) => (spanMs <= DAY_MS ? "1m" : "1h");

/** Returns how long an order book is shown if no newer one was recorded, in ms. */
export const frameHoldMs = (spanMs: number): number => 3 * RESOLUTION_MS[resolutionFor(spanMs)];

/**
 * Returns the newest part of the visible period that still has to be loaded, or null. If the view needs an order book
 * for each minute, periods with only one per hour don't count as loaded.
 */
export function heatmapHistoryRange(
  view: HeatmapView,
  now: number,
  loaded: readonly LoadedSpan[],
): BandHistoryRange | null {
  const { t0, t1 } = heatmapTimeWindow(view, now);
  const resolution = resolutionFor(view.spanMs);
  const stepMs = RESOLUTION_MS[resolution];
  const known = loaded.filter((span) => span.stepMs <= stepMs);
  // Also load the last order book before the visible period, because it is shown at the beginning of the period.
  const from = Math.max(t0 - stepMs, now - HEATMAP_MAX_LOOKBACK_MS);
  const missing = missingSpan(known, { from, to: t1 }, 2 * stepMs);
  return missing && { ...missing, resolution };
}

/**
 * Merges two lists of recorded items and sorts them by time. Of two items with the same key, the one in `held` is kept.
 * `held` must be sorted, and items with the same key must have the same time. So only the part of `held` from the time
 * of `added` is compared. Comparing all of a long list would freeze the screen.
 */
export function mergeFrames<T extends { ts: number }>(
  held: readonly T[],
  added: readonly T[],
  keyOf: (frame: T) => number | string = ({ ts }) => ts,
): T[] {
  const byTime = (one: T, other: T) => one.ts - other.ts;
  const sorted = added.toSorted(byTime);
  const start = firstFrom(held, sorted[0]?.ts ?? 0);
  const end = firstFrom(held, (sorted.at(-1)?.ts ?? 0) + 1);
  const frames = new Map(held.slice(start, end).map((frame) => [keyOf(frame), frame]));
  for (const frame of sorted) if (!frames.has(keyOf(frame))) frames.set(keyOf(frame), frame);
  return [...held.slice(0, start), ...[...frames.values()].sort(byTime), ...held.slice(end)];
}

/**
 * Returns the order books from `t0` to `t1`: first those in `history` that are older than all in `live`, then those in
 * `live`. The last order book before `t0` was still valid at `t0`. So it is also returned, with its time set to `t0`,
 * unless it is more than `holdMs` older.
 */
export function selectWindowFrames<T extends { ts: number }>(
  history: readonly T[],
  live: readonly T[],
  t0: number,
  t1: number,
  holdMs = Number.POSITIVE_INFINITY,
): T[] {
  const recorded = firstFrom(history, live[0]?.ts ?? Number.POSITIVE_INFINITY);
  const taken: T[] = [];
  let carry: T | undefined;
  for (const [frames, length] of [
    [history, recorded],
    [live, live.length],
  ] as const) {
    const start = firstFrom(frames, t0, length);
    if (start > 0) carry = frames[start - 1];
    for (let at = start; at < length && (frames[at] as T).ts <= t1; at++) taken.push(frames[at] as T);
  }
  if (carry && t0 - carry.ts <= holdMs) taken.unshift({ ...carry, ts: t0 });
  return taken;
}

/**
 * Returns the order books to show from `t0` to `t1`: first those from the server (`history`), then those that this
 * program has recorded itself (`recorded`). If the own recording was interrupted, only the part after the last
 * interruption is used, so that the server's order books fill the gap. Without `history`, all of `recorded` is used.
 */
export function selectShownFrames<T extends { ts: number }>(
  history: readonly T[],
  recorded: readonly T[],
  t0: number,
  t1: number,
  holdMs: number,
): T[] {
  return selectWindowFrames(history, history.length > 0 ? sinceBreak(recorded) : recorded, t0, t1, holdMs);
}

/** Returns what was recorded since the last interruption of the local recording, for example by a lost connection. */
export function sinceBreak<T extends { ts: number }>(frames: readonly T[]): readonly T[] {
  let at = frames.length - 1;
  while (at > 0 && (frames[at] as T).ts - (frames[at - 1] as T).ts <= BREAK_MS) at--;
  return at > 0 ? frames.slice(at) : frames;
}

/** Returns the index of the first recorded item at or after a time. */
function firstFrom(frames: readonly { ts: number }[], ts: number, length = frames.length): number {
  let [low, high] = [0, length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((frames[middle] as { ts: number }).ts < ts) low = middle + 1;
    else high = middle;
  }
  return low;
}

const FRESH_MS = 300_000;
const MOST_AHEAD_MS = 60_000;

/**
 * Adds the outermost price levels of the server's recent order book (`other`) to the live order book (`frame`), because
 * the live order book receives them only slowly.
 */
export function extendFrameWithOuterLevels(
  frame: Pick<BandFrame, "b" | "a">,
  other: Omit<BandFrame, "mid"> | null,
  now: number,
  maxAgeMs = FRESH_MS,
): Pick<BandFrame, "b" | "a"> {
  if (!other || now - other.ts > maxAgeMs || other.ts > now + MOST_AHEAD_MS) return frame;
  // `b` and `a` both alternate price and quantity, and are sorted by ascending price. So the lowest bid is the first
  // price in `b`, and the highest ask is the last price in `a`.
  const lowest = frame.b[0] ?? Number.POSITIVE_INFINITY;
  const highest = frame.a.at(-2) ?? Number.NEGATIVE_INFINITY;
  return {
    b: joined(
      other.b.filter((_, at) => (other.b[at & ~1] as number) < lowest),
      frame.b,
    ),
    a: joined(
      frame.a,
      other.a.filter((_, at) => (other.a[at & ~1] as number) > highest),
    ),
  };
}

function joined(first: Levels, second: Levels): Levels {
  const both = new Float32Array(first.length + second.length);
  both.set(first);
  both.set(second, first.length);
  return both;
}
