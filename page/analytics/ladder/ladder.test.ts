import { expect, test } from "vitest";
import type { BookLevel } from "../../feeds/streams/books";
import { t } from "../../texts";
import { analyzeBookImbalance, domInsights } from "./book-imbalance";
import { LadderSide } from "./ladder-side";
import { ladderWindow, reachedOffset } from "./ladder-window";
import { detectTickSize } from "./tick-size";

const levels = (...list: [price: number, volume: number][]): BookLevel[] =>
  list.map(([price, volume]) => ({ price, volume }));
const bucketsOf = (side: LadderSide) =>
  Array.from({ length: side.buckets.count }, (_, index) => [
    side.buckets.at[index],
    side.buckets.volume[index],
    side.buckets.total[index],
  ]);

test.each([
  [[100.1, 100.2, 100.4], [100, 99.9], 0.1],
  [[1, 1.0002], [], 0.0002],
  [[1, 1.0003], [], 0.00025],
  [[1, 1.0004], [], 0.0005],
  [[1, 1.0008], [], 0.001],
  [[65_000], [64_999], 0.5],
])("asks at %j and bids at %j have a price step of %d", (asks, bids, tick) => {
  const side = (prices: number[]) => prices.map((price) => ({ price, volume: 1 }));
  expect(detectTickSize({ asks: side(asks), bids: side(bids) })).toBe(tick);
});

test("coarser steps never show a better price than the real one", () => {
  const [asks, bids] = [new LadderSide("ask"), new LadderSide("bid")];
  asks.take(levels([100.1, 1], [100.5, 2], [100.6, 4]), 0.5, 0);
  bids.take(levels([100, 1], [99.9, 2], [99.5, 4]), 0.5, 0);
  expect(bucketsOf(asks)).toEqual([
    [201, 3, 3],
    [202, 4, 7],
  ]);
  expect(bucketsOf(bids)).toEqual([
    [200, 1, 1],
    [199, 6, 7],
  ]);
});

test("with a very small step, each price keeps its own bucket", () => {
  const asks = new LadderSide("ask");
  const prices = Array.from({ length: 5000 }, (_, index) => Number((105_000 + index / 100).toFixed(2)));
  asks.take(
    prices.map((price) => ({ price, volume: 1 })),
    0.01,
    0,
  );
  expect(bucketsOf(asks).map(([at]) => at)).toEqual(prices.map((price) => Math.round(price * 100)));
});

test("a level flashes when its volume grows, but not when it is new, shrinks or the price step changes", () => {
  const bids = new LadderSide("bid");
  const grown = (now: number, ...list: [number, number][]) => {
    bids.take(levels(...list), 1, now);
    return [...bids.buckets.grownAt.subarray(0, list.length)];
  };
  expect(grown(1, [10, 1], [8, 1])).toEqual([0, 0]);
  expect(grown(2, [11, 9], [10, 1.2], [8, 0.5])).toEqual([0, 2, 0]);
  expect(grown(3, [10, 1], [8, 0.6])).toEqual([2, 3]);
  bids.clear();
  expect(grown(4, [10, 5])).toEqual([0]);
});

test.each([
  [300, 20, 14],
  [60, 20, 5],
  [1200, 20, 40],
])("a height of %d px with rows of %d px shows %d rows", (height, rowHeight, visible) => {
  const centred = ladderWindow(100, 100, 0, height, rowHeight);
  expect(centred).toEqual({ first: 100 - Math.floor(visible / 2), visible });
  expect(ladderWindow(100, 100, 3, height, rowHeight).first).toBe(centred.first - 3);
  expect(ladderWindow(100, 100, 999, height, rowHeight).first).toBe(0);
});

test.each([999, -999])("a ladder that was moved by %d rows, beyond its end, moves back at once", (far) => {
  const at = (offset: number) => ladderWindow(100, 50, offset, 300, 20);
  const end = at(far);
  const back = 3 * Math.sign(far);
  expect(at(reachedOffset(100, end) - back).first).toBe(end.first + back);
});

test("the insights name the stronger side of the book and unusually large levels", () => {
  const book = (bid: number, ask: number, ...far: [number, number][]) => ({
    bids: levels([10, bid], ...far),
    asks: levels([11, ask]),
  });
  const tones = (...args: Parameters<typeof book>) =>
    domInsights(analyzeBookImbalance(book(...args)), t, 2).map(({ tone }) => tone);
  expect(tones(6, 4)).toEqual(["neutral"]);
  expect(tones(6.1, 3.9)).toEqual(["buyers"]);
  expect(tones(3, 7)).toEqual(["sellers"]);
  expect(tones(0, 0)).toEqual([]);
  const others: [number, number][] = [
    [9, 1],
    [8, 1],
    [7, 1],
  ];
  expect(tones(9, 12, ...others)).toEqual(["neutral"]);
  const wall = domInsights(analyzeBookImbalance(book(1, 6, ...others, [6, 4])), t, 2).at(-1);
  expect(wall?.text).toMatch(/^Bei 6\.00 .* 50 % /);
});
