/** Both sides of a book: price to quantity in coins. */
export interface BookMaps {
  bids: ReadonlyMap<number, number>;
  asks: ReadonlyMap<number, number>;
}

/** [price, quantity in coins] */
type Bucket = [price: number, quantity: number];

/** 0.05 % of the price, rounded up to 1, 2 or 5 of its power of ten. */
export function bookBucketSize(price: number): number {
  const raw = Math.abs(price) * 0.0005;
  if (!Number.isFinite(raw) || raw <= 0) return 1;
  const power = Math.floor(Math.log10(raw));
  // Read from a text, as powers of ten are not always exact.
  return [1, 2, 5].map((step) => Number(`${step}e${power}`)).find((size) => size >= raw) ?? Number(`1e${power + 1}`);
}

/** The largest multiple of the bucket that is not above the price; equal buckets are equal numbers. */
export function floorToBucket(price: number, bucket: number): number {
  if (!(bucket > 0)) return price;
  const count = bucketIndex(price, bucket);
  const perUnit = Math.round(1 / bucket);
  // Divided by a whole number the result is exact to the last digit, where a product would not be.
  return Math.abs(perUnit * bucket - 1) < 1e-9 ? count / perUnit : count * bucket;
}

/** How many buckets lie below a price. 0.3 is three buckets of 0.1, though their quotient is a hair below 3. */
export const bucketIndex = (price: number, bucket: number): number => Math.floor(price / bucket + 1e-9);

/** The quantities of each bucket within `pct` % of the mid, by rising price. */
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

/** Adds what is a price and a quantity above 0 to the quantities that stand there already. */
export function addLevels(sums: Map<number, number>, levels: Iterable<readonly [number, number]>): void {
  for (const [price, quantity] of levels)
    if (price > 0 && quantity > 0 && Number.isFinite(price) && Number.isFinite(quantity)) addTo(sums, price, quantity);
}

function addTo(sums: Map<number, number>, price: number, quantity: number): void {
  sums.set(price, (sums.get(price) ?? 0) + quantity);
}
