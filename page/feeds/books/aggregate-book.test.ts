import { expect, test } from "vitest";
import { isFreshBook } from "./aggregate-book";
import { bookBucketSize, bucketBook, floorToBucket } from "./book-buckets";

test.each([
  [95_400, 50],
  [21_450, 20],
  [3450, 2],
  [180, 0.1],
  [1.084, 0.001],
  [0, 1],
])("for a price of %d, the bucket size is %d", (price, bucket) => {
  expect(bookBucketSize(price)).toBe(bucket);
});

test("a price that is a multiple of the bucket size is the start of its bucket", () => {
  const wrong: number[][] = [];
  for (const bucket of [0.001, 0.002, 0.05, 0.1, 0.2, 0.5, 5])
    for (let index = 1; index < 2000; index++) {
      const price = Number((index * bucket).toFixed(3));
      const floors = [floorToBucket(price, bucket), floorToBucket(price + bucket * 0.9, bucket)];
      if (floors.some((floor) => floor !== price)) wrong.push([price, bucket, ...floors]);
    }
  expect(wrong).toEqual([]);
  expect(floorToBucket(95_437, 0)).toBe(95_437);
});

test("a book is summed up in buckets, without prices far from the mid price", () => {
  const bids = new Map([
    [88, 1],
    [87.9, 9],
    [99.4, 2],
    [99.9, 3],
    [98, 0],
  ]);
  const asks = new Map([[112, 4]]);
  expect(bucketBook(bids, asks, 1, 100)).toEqual({
    b: [
      [88, 1],
      [99, 5],
    ],
    a: [[112, 4]],
  });
});

test.each([
  [0, true],
  [-240_000, true],
  [-240_001, false],
  [59_000, true],
  [61_000, false],
  [Number.NaN, false],
])("a book whose time differs by %d ms from now is fresh: %s", (offset, fresh) => {
  expect(isFreshBook(1e12 + offset, 1e12)).toBe(fresh);
});
