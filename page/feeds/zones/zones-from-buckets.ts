import { floorToBucket } from "../books/book-buckets";
import type { LiquidityZone, ZoneSide } from "./zone";

/** The dollars in each bucket, by the lowest price of the bucket. */
export type BucketSums = Map<number, number>;
type Bucket = readonly [start: number, usd: number];

/**
 * Two successive filled buckets can share a zone only if their lowest prices are at most this many bucket sizes apart.
 * So one empty bucket between them is enough to separate two zones.
 */
const CLUSTER_GAP = 1.5;
const ZONE_VALLEY_RATIO = 0.35;
const ZONE_TRIM_RATIO = 0.25;
const ZONE_MAX_WIDTH_PCT = 0.4;
const ZONE_MAX_WIDTH_BUCKETS = 8;

/**
 * Combines neighbouring buckets into zones. Splits a zone where there is little money between two peaks, and limits its
 * width. The lowest price comes first.
 */
export function zonesFromBuckets(
  sums: BucketSums,
  bucket: number,
  side: ZoneSide,
  kind: LiquidityZone["kind"],
): LiquidityZone[] {
  return clustersOf(sums, bucket)
    .flatMap(splitAtValleys)
    .flatMap((piece) => {
      const zone = strongestPart(piece, bucket);
      return zone ? [{ kind, side, ...zone }] : [];
    });
}

function clustersOf(sums: BucketSums, bucket: number): Bucket[][] {
  const clusters: Bucket[][] = [];
  let last = Number.NEGATIVE_INFINITY;
  for (const entry of [...sums].sort(([first], [second]) => first - second)) {
    if (entry[0] - last > CLUSTER_GAP * bucket) clusters.push([]);
    clusters.at(-1)?.push(entry);
    [last] = entry;
  }
  return clusters;
}

/**
 * Splits a list of buckets at each valley: a bucket with little money between two peaks. The valley becomes the first
 * bucket of the right part. Never splits at two buckets in a row.
 */
export function splitAtValleys<B extends Bucket>(cluster: readonly B[]): B[][] {
  const usdAt = (index: number) => cluster[index]?.[1] ?? 0;
  const highestFrom = cluster.map(([, usd]) => usd);
  for (let index = highestFrom.length - 2; index >= 0; index--)
    highestFrom[index] = Math.max(usdAt(index), highestFrom[index + 1] ?? 0);

  const cuts: number[] = [];
  let highestBefore = usdAt(0);
  for (let index = 1; index < cluster.length - 1; index++) {
    const usd = usdAt(index);
    const isLow = usd <= usdAt(index - 1) && usd <= usdAt(index + 1);
    const lowerPeak = Math.min(highestBefore, highestFrom[index + 1] ?? 0);
    if (isLow && usd < ZONE_VALLEY_RATIO * lowerPeak && cuts.at(-1) !== index - 1) cuts.push(index);
    highestBefore = Math.max(highestBefore, usd);
  }
  return [0, ...cuts].map((from, index) => cluster.slice(from, cuts[index]));
}

/** Finds the bucket with the most money, and returns the zone around it. Returns null if there is no money. */
function strongestPart(piece: readonly Bucket[], bucket: number): Omit<LiquidityZone, "kind" | "side"> | null {
  const usdAt = (index: number) => piece[index]?.[1] ?? 0;
  const peak = piece.reduce((best, [, usd], index) => (usd > usdAt(best) ? index : best), 0);
  const peakUsd = usdAt(peak);
  if (!(peakUsd > 0)) return null;
  const peakPrice = (piece[peak]?.[0] ?? 0) + bucket / 2;

  let [from, to] = [0, piece.length - 1];
  while (from < peak && usdAt(from) < ZONE_TRIM_RATIO * peakUsd) from++;
  while (to > peak && usdAt(to) < ZONE_TRIM_RATIO * peakUsd) to--;
  const widest = Math.floor((peakPrice * ZONE_MAX_WIDTH_PCT) / 100 / bucket);
  const width = Math.min(ZONE_MAX_WIDTH_BUCKETS, Math.max(1, widest));
  if (to - from + 1 > width) {
    from = fullestStart(piece, Math.max(from, peak - width + 1), Math.min(peak, to - width + 1), width);
    to = from + width - 1;
  }

  const run = piece.slice(from, to + 1);
  const notionalUsd = sumOf(run);
  return {
    priceLow: run[0]?.[0] ?? 0,
    // The zone ends where the next bucket starts. Add 1.5 buckets and round down, so that the result is exactly the
    // number that the next bucket has as its start, without a rounding error.
    priceHigh: floorToBucket((run.at(-1)?.[0] ?? 0) + 1.5 * bucket, bucket),
    price: run.reduce((sum, [start, usd]) => sum + (start + bucket / 2) * usd, 0) / notionalUsd,
    notionalUsd,
    buckets: run.length,
    peakPrice,
  };
}

/** Returns the start index, between `first` and `last`, whose next `width` buckets contain the most money. */
function fullestStart(piece: readonly Bucket[], first: number, last: number, width: number): number {
  let best = first;
  let most = Number.NEGATIVE_INFINITY;
  for (let start = first; start <= last; start++) {
    const sum = sumOf(piece.slice(start, start + width));
    if (sum > most) [best, most] = [start, sum];
  }
  return best;
}

const sumOf = (buckets: readonly Bucket[]) => buckets.reduce((sum, [, usd]) => sum + usd, 0);
