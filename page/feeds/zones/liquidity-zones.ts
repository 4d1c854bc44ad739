import { isPositive } from "../../state/numbers";
import { type BookMaps, bucketIndex, floorToBucket } from "../books/book-buckets";
import { LIQUIDATION_ZONE_WINDOW_MS, type LiquidationPoint } from "../liquidations/liquidations";
import type { LiquidityZone, ZoneSide } from "./zone";
import { type BucketSums, zonesFromBuckets } from "./zones-from-buckets";

const BOOK_ZONE_WINDOW_PCT = 15;
/** Clocks differ. */
const MAX_AHEAD_MS = 60_000;

/** The walls of one book, or of several as if they were one: first those of the buyers, each side by rising price. */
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

/** Where the positions of the last hours were liquidated: first the longs. */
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

/** Charts do this every second with tens of thousands of levels, which fall into some hundred buckets. */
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
