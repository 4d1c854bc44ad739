/** Both sides of an order book. Each map contains the quantity in coins by price. */
export interface BookMaps {
  bids: ReadonlyMap<number, number>;
  asks: ReadonlyMap<number, number>;
}

/** The lowest price of a bucket, and the quantity in coins within the bucket. */
type Bucket = [price: number, quantity: number];

/** Returns how large the price buckets should be: 0.05 % of the price, rounded up to 1, 2 or 5 times a power of ten. */
export function bookBucketSize(price: number): number {
  const raw = Math.abs(price) * 0.0005;
  if (!Number.isFinite(raw) || raw <= 0) return 1;
  const power = Math.floor(Math.log10(raw));
  // Parse the number from a string, because calculated powers of ten aren't always exact.
  return [1, 2, 5].map((step) => Number(`${step}e${power}`)).find((size) => size >= raw) ?? Number(`1e${power + 1}`);
}

/**
 * Returns the largest multiple of `bucket` that isn't above the price. Prices in the same bucket give exactly the same
 * number, so the result can be used as a key.
 */
export function floorToBucket(price: number, bucket: number): number {
  if (!(bucket > 0)) return price;
  const count = bucketIndex(price, bucket);
  const perUnit = Math.round(1 / bucket);
  // Dividing by a whole number is exact: 3 / 10 gives 0.3, but 3 * 0.1 gives 0.30000000000000004.
  return Math.abs(perUnit * bucket - 1) < 1e-9 ? count / perUnit : count * bucket;
}

/**
 * Returns how many buckets lie below a price. The small addition is needed because 0.3 / 0.1 gives slightly less than
 * 3.
 */
export const bucketIndex = (price: number, bucket: number): number => Math.floor(price / bucket + 1e-9);

/**
 * Adds up the quantities in each bucket. Leaves out prices further than `pct` % from `mid`. The lowest price comes
 * first.
 */
export function bucketBook(
  bids: ReadonlyMap<number, number>,
  asks: ReadonlyMap<number, number>,
  bucket: number,
  mid: number,
  pct = 12,
): { b: Bucket[]; a: Bucket[] } {
  const reach = (Math.abs(mid) * pct) / 100;
  const sumsOf = (levels: ReadonlyMap<number, number>): Bucket[] => {
    const sums = new Map<number, number>();
    for (const [price, quantity] of levels) {
      if (price < mid - reach || price > mid + reach || !(quantity > 0)) continue;
      addTo(sums, floorToBucket(price, bucket), quantity);
    }
    return [...sums].sort(([first], [second]) => first - second);
  };
  return { b: sumsOf(bids), a: sumsOf(asks) };
}

/** Adds the quantities of `levels` to `sums`. Skips levels whose price or quantity isn't a positive number. */
export function addLevels(sums: Map<number, number>, levels: Iterable<readonly [number, number]>): void {
  for (const [price, quantity] of levels)
    if (price > 0 && quantity > 0 && Number.isFinite(price) && Number.isFinite(quantity)) addTo(sums, price, quantity);
}

function addTo(sums: Map<number, number>, price: number, quantity: number): void {
  sums.set(price, (sums.get(price) ?? 0) + quantity);
}
