/** What was traded at one price. */
export interface PriceVolume {
  price: number;
  /** Coins that buyers took, and that sellers gave. */
  buys: number;
  sells: number;
}

/** One price band of a candle. */
export interface FootprintBucket {
  /** From the lowest prices up. */
  index: number;
  priceLow: number;
  priceHigh: number;
  priceMid: number;
  /** Volume of the buyers who took what was offered. */
  bidVol: number;
  /** Volume of the sellers who gave what was asked for. */
  askVol: number;
  /** Buys less sells. */
  delta: number;
  volume: number;
}

/** A candle's bands, read. */
export interface FootprintAnalysis {
  /** Only those that hold volume. */
  buckets: readonly FootprintBucket[];
  /** The place of the fullest band in the list; of equals the lowest. */
  pocIdx: number;
  maxAbsDelta: number;
  /** The most that one side traded in one band. */
  maxSideVol: number;
  totalDelta: number;
  /** By place in the list: buyers, or sellers, who stand out. */
  bidImb: readonly boolean[];
  askImb: readonly boolean[];
}

/** An imbalance needs this share of the most that one side traded in a band: few coins against none say nothing. */
const IMBALANCE_FLOOR_SHARE = 0.15;
const USUAL_RATIO = 3;

/** Cuts a candle into equal bands. What was traded outside of its range counts in the band at that end. */
export function bucketTradesByPrice(
  volumes: Iterable<PriceVolume>,
  low: number,
  high: number,
  count: number,
): FootprintBucket[] {
  const n = Math.max(1, Math.floor(count));
  const range = high - low;
  const buckets = Array.from({ length: n }, (_, index): FootprintBucket => {
    const priceLow = range > 0 ? low + (range * index) / n : low;
    const priceHigh = range > 0 ? low + (range * (index + 1)) / n : high;
    const priceMid = (priceLow + priceHigh) / 2;
    return { index, priceLow, priceHigh, priceMid, bidVol: 0, askVol: 0, delta: 0, volume: 0 };
  });
  for (const { price, buys, sells } of volumes) {
    const at = range > 0 ? Math.floor(((price - low) / range) * n) : Math.floor(n / 2);
    const bucket = buckets[Math.min(n - 1, Math.max(0, at))] as FootprintBucket;
    bucket.bidVol += buys;
    bucket.askVol += sells;
  }
  for (const bucket of buckets) {
    bucket.delta = bucket.bidVol - bucket.askVol;
    bucket.volume = bucket.bidVol + bucket.askVol;
  }
  return buckets;
}

/** Null without any volume. */
export function analyzeFootprint(all: readonly FootprintBucket[], imbalanceRatio: number): FootprintAnalysis | null {
  const buckets = all.filter(({ volume }) => volume > 0);
  if (buckets.length === 0) return null;
  let [pocIdx, maxVolume, maxAbsDelta, maxSideVol, totalDelta] = [0, 0, 0, 0, 0];
  buckets.forEach(({ volume, delta, bidVol, askVol }, at) => {
    if (volume > maxVolume) [pocIdx, maxVolume] = [at, volume];
    maxAbsDelta = Math.max(maxAbsDelta, Math.abs(delta));
    maxSideVol = Math.max(maxSideVol, bidVol, askVol);
    totalDelta += delta;
  });

  const bidImb = buckets.map(() => false);
  const askImb = buckets.map(() => false);
  const ratio = Number.isFinite(imbalanceRatio) && imbalanceRatio > 1 ? imbalanceRatio : USUAL_RATIO;
  const floor = maxSideVol * IMBALANCE_FLOOR_SHARE;
  const standsOut = (side: number, other: number) => side >= floor && (other <= 0 || side / other >= ratio);
  // Sellers give at the bid while buyers take at the ask one step above: so the sides are compared across two bands.
  for (let at = 1; at < buckets.length; at++) {
    const [lower, upper] = [buckets[at - 1] as FootprintBucket, buckets[at] as FootprintBucket];
    if (upper.index !== lower.index + 1) continue;
    askImb[at - 1] = standsOut(lower.askVol, upper.bidVol);
    bidImb[at] = standsOut(upper.bidVol, lower.askVol);
  }
  return { buckets, pocIdx, maxAbsDelta, maxSideVol, totalDelta, bidImb, askImb };
}
