import { isPositive } from "../../state/numbers";
import { type BookMaps, bucketIndex, floorToBucket } from "../books/book-buckets";
import { LIQUIDATION_ZONE_WINDOW_MS, type LiquidationPoint } from "../liquidations/liquidations";
import type { LiquidityZone, ZoneSide } from "./zone";
import { type BucketSums, zonesFromBuckets } from "./zones-from-buckets";

const BOOK_ZONE_WINDOW_PCT = 15;
/** Liquidations may be this far in the future, because clocks differ. */
const MAX_AHEAD_MS = 60_000;

/**
 * Finds the walls (price ranges with large orders) in one book, or in the sum of several books. Returns the buyers'
 * walls before the sellers' walls, each sorted from the lowest price to the highest.
 */
export function detectBookZones(
  books: readonly BookMaps[],
  bucket: number,
  mid: number | null,
  pct = BOOK_ZONE_WINDOW_PCT,
): LiquidityZone[] {
  if (!(bucket > 0) || mid === null || !isPositive(mid)) return [];
  const reach = (mid * pct) / 100;
  const zonesOf = (levels: "bids" | "asks", side: ZoneSide) => {
    const sides = books.map((book) => book[levels]);
    return zonesFromBuckets(notionalPerBucket(sides, bucket, mid - reach, mid + reach), bucket, side, "book");
  };
  return [...zonesOf("bids", "bid"), ...zonesOf("asks", "ask")];
}

/** Finds the price ranges where positions were liquidated in the last hours. Zones of long positions come first. */
export function detectLiquidationZones(
  events: readonly LiquidationPoint[],
  bucket: number,
  now: number,
  windowMs = LIQUIDATION_ZONE_WINDOW_MS,
): LiquidityZone[] {
  if (!(bucket > 0)) return [];
  const sums: Record<LiquidationPoint["side"], BucketSums> = { long: new Map(), short: new Map() };
  for (const { ts, price, side, notionalUsdt } of events)
    if (ts >= now - windowMs && ts <= now + MAX_AHEAD_MS && isPositive(price) && notionalUsdt !== null)
      addTo(sums[side], floorToBucket(price, bucket), notionalUsdt);
  return [
    ...zonesFromBuckets(sums.long, bucket, "liq_long", "liquidation"),
    ...zonesFromBuckets(sums.short, bucket, "liq_short", "liquidation"),
  ];
}

/**
 * Adds up the dollars in each bucket. An array keeps this fast: charts do this every second with tens of thousands of
 * levels.
 */
function notionalPerBucket(
  sides: readonly ReadonlyMap<number, number>[],
  bucket: number,
  low: number,
  high: number,
): BucketSums {
  const first = bucketIndex(low, bucket);
  const usd = new Float64Array(bucketIndex(high, bucket) - first + 1);
  for (const levels of sides)
    for (const [price, quantity] of levels) {
      if (price < low || price > high || !(quantity > 0)) continue;
      const index = bucketIndex(price, bucket) - first;
      usd[index] = (usd[index] as number) + price * quantity;
    }
  const sums: BucketSums = new Map();
  for (const [index, sum] of usd.entries())
    if (sum > 0) sums.set(floorToBucket((first + index + 0.5) * bucket, bucket), sum);
  return sums;
}

const addTo = (sums: BucketSums, start: number, usd: number) => void sums.set(start, (sums.get(start) ?? 0) + usd);
