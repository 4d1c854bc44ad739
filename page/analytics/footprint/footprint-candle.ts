/** The volume that was traded at one price. */
export interface PriceVolume {
  price: number;
  /** Coins in trades that a buyer started (`buys`) or a seller started (`sells`). */
  buys: number;
  sells: number;
}

/** One price band of a candle. */
export interface FootprintBucket {
  /** The position of the band in the candle, counted from the lowest price. */
  index: number;
  priceLow: number;
  priceHigh: number;
  priceMid: number;
  /** What buyers bought by accepting offers. Despite the field's name, these trades happen at the ask price. */
  bidVol: number;
  /** What sellers sold by accepting bids. Despite the field's name, these trades happen at the bid price. */
  askVol: number;
  /** `bidVol` minus `askVol`. */
  delta: number;
  volume: number;
}

/** The price bands into which a candle is divided, with the figures that are needed to paint them. */
export interface FootprintAnalysis {
  /** Only the bands with volume, from the lowest price up. */
  buckets: readonly FootprintBucket[];
  /** The index in `buckets` of the band with the most volume. If several bands are equal, the lowest one counts. */
  pocIdx: number;
  maxAbsDelta: number;
  /** The largest `bidVol` or `askVol` of any band. */
  maxSideVol: number;
  totalDelta: number;
  /** For each price band in `buckets`, in the same order: true if far more was bought (`bidImb`) or sold (`askImb`). */
  bidImb: readonly boolean[];
  askImb: readonly boolean[];
}

/**
 * One side of a price band counts as an imbalance only if its volume is at least this share of `maxSideVol`. Otherwise,
 * even a tiny volume would be an imbalance if the other side has none.
 */
const IMBALANCE_FLOOR_SHARE = 0.15;
const USUAL_RATIO = 3;

/**
 * Divides a candle's price range into equal bands. Trades outside of the range count in the lowest or the highest band.
 */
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

/** Returns null if no band has any volume. */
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
  // Sellers trade at the bid price, and buyers at the ask price, one step higher. So compare what was sold in each band
  // with what was bought in the next band above. Despite their names, `askVol` is what was sold, and `bidVol` what was
  // bought.
  for (let at = 1; at < buckets.length; at++) {
    const [lower, upper] = [buckets[at - 1] as FootprintBucket, buckets[at] as FootprintBucket];
    if (upper.index !== lower.index + 1) continue;
    askImb[at - 1] = standsOut(lower.askVol, upper.bidVol);
    bidImb[at] = standsOut(upper.bidVol, lower.askVol);
  }
  return { buckets, pocIdx, maxAbsDelta, maxSideVol, totalDelta, bidImb, askImb };
}
