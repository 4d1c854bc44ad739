import type { LiquidationPoint } from "../../feeds/liquidations/liquidations";

export interface HistogramBucket {
  priceMid: number;
  long: number;
  short: number;
  total: number;
}

const BUCKETS = 40;

/** Returns the liquidated volume by price, with the lowest price first. Null if nothing was liquidated. */
export function liquidationHistogram(
  events: readonly LiquidationPoint[],
): { buckets: HistogramBucket[]; maxTotal: number } | null {
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { price, notionalUsdt } of events) {
    if (notionalUsdt === null) continue;
    low = Math.min(low, price);
    high = Math.max(high, price);
  }
  if (low > high) return null;
  const count = high > low ? BUCKETS : 1;
  const width = (high - low) / count || 1;
  const buckets = Array.from({ length: count }, (_, index) => ({
    priceMid: low + (index + 0.5) * width,
    long: 0,
    short: 0,
    total: 0,
  }));
  for (const { price, side, notionalUsdt } of events) {
    const bucket = buckets[Math.min(count - 1, Math.floor((price - low) / width))];
    if (!bucket || notionalUsdt === null) continue;
    bucket[side] += notionalUsdt;
    bucket.total += notionalUsdt;
  }
  return { buckets, maxTotal: Math.max(...buckets.map(({ total }) => total)) || 1 };
}
