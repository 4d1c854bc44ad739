import { isPositive } from "../../state/numbers";
import { steadyNow, worldTime } from "../../state/when";
import { type BookMaps, bookBucketSize } from "../books/book-buckets";
import { type DepthLevel, parseDepthSnapshot } from "../books/depth-records";
import { binanceDepthSymbolOf } from "../catalogue";
import { BINANCE_DEPTH_URL } from "../endpoints";
import type { LiquidationPoint } from "../liquidations/liquidations";
import { loadRecentLiquidations } from "../liquidations/recent-liquidations";
import { fetchFeedJson } from "../rest/fetch-with-timeout";
import { detectBookZones, detectLiquidationZones } from "./liquidity-zones";
import type { LiquidityZone } from "./zone";

/** One of a symbol's largest liquidity zones, for features without a chart, such as the trading coach. */
export type ZonesSnapshotEntry = Pick<LiquidityZone, "price" | "side" | "notionalUsd" | "kind">;

const ZONES_SNAPSHOT_TOP = 8;
const ZONES_SNAPSHOT_REUSE_MS = 120_000;
const ZONES_SNAPSHOT_MAX_AGE_MS = 180_000;
const DEPTH_TIMEOUT_MS = 10_000;
const DEPTH_LEVELS = 5000;

const snapshots = new Map<string, { at: number; zones: readonly ZonesSnapshotEntry[] }>();

/** Call when a chart has calculated its zones, so that `loadZonesSnapshot` doesn't need to load a book. */
export function storeZonesSnapshot(symbol: string, zones: readonly LiquidityZone[]): void {
  if (zones.length === 0) return;
  const strongest = [...zones]
    .sort((first, second) => second.notionalUsd - first.notionalUsd)
    .slice(0, ZONES_SNAPSHOT_TOP)
    .map(({ price, side, notionalUsd, kind }) => ({ price, side, notionalUsd: Math.round(notionalUsd), kind }));
  snapshots.set(symbol, { at: steadyNow(), zones: strongest });
}

/**
 * Returns the symbol's largest liquidity zones, or null if none is known. Loads an order book and liquidations if no
 * chart has calculated the zones recently.
 */
export async function loadZonesSnapshot(symbol: string): Promise<readonly ZonesSnapshotEntry[] | null> {
  const known = snapshotWithin(symbol, ZONES_SNAPSHOT_REUSE_MS);
  if (known) return known;
  const [book, events] = await Promise.all([loadBook(symbol), loadRecentLiquidations(symbol).catch(() => [])]);
  const mid = book && midOf(book);
  const bucket = bookBucketSize(mid ?? medianLevelPrice(events) ?? 0);
  storeZonesSnapshot(symbol, [
    ...(book ? detectBookZones([book], bucket, mid) : []),
    ...detectLiquidationZones(events, bucket, worldTime()),
  ]);
  return snapshotWithin(symbol, ZONES_SNAPSHOT_MAX_AGE_MS);
}

/** Returns the median price of the liquidations, which replaces the current price if there is no book. */
export function medianLevelPrice(points: readonly LiquidationPoint[]): number | null {
  const prices = points.map(({ price }) => price).sort((first, second) => first - second);
  return prices[prices.length >> 1] ?? null;
}

function snapshotWithin(symbol: string, ageMs: number): readonly ZonesSnapshotEntry[] | null {
  const snapshot = snapshots.get(symbol);
  return snapshot && steadyNow() - snapshot.at < ageMs ? snapshot.zones : null;
}

async function loadBook(symbol: string): Promise<BookMaps | null> {
  const id = binanceDepthSymbolOf(symbol);
  if (!id) return null;
  const url = `${BINANCE_DEPTH_URL}?symbol=${id.toUpperCase()}&limit=${DEPTH_LEVELS}`;
  const snapshot = parseDepthSnapshot(await fetchFeedJson(url, undefined, DEPTH_TIMEOUT_MS));
  return snapshot && { bids: standing(snapshot.bids), asks: standing(snapshot.asks) };
}

const standing = (levels: readonly DepthLevel[]) =>
  new Map(levels.filter(([price, quantity]) => isPositive(price) && isPositive(quantity)));

function midOf({ bids, asks }: BookMaps): number | null {
  const bid = [...bids.keys()].reduce((best, price) => Math.max(best, price), 0);
  const ask = [...asks.keys()].reduce((best, price) => Math.min(best, price), Number.POSITIVE_INFINITY);
  if (bids.size === 0 || asks.size === 0) return bids.size > 0 ? bid : asks.size > 0 ? ask : null;
  return (bid + ask) / 2;
}
