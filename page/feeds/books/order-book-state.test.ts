import { beforeEach, expect, test } from "vitest";
import type { DepthDiff, DepthLevel } from "./depth-records";
import { OrderBookState } from "./order-book-state";

let book: OrderBookState;
const diff = (U: number, u: number, b: DepthLevel[] = [], a: DepthLevel[] = []): DepthDiff => ({ U, u, b, a });
const snapshot = (lastUpdateId: number, bids: DepthLevel[], asks: DepthLevel[]) =>
  book.applySnapshot({ lastUpdateId, bids, asks });
const prices = () => [[...book.getBids().keys()], [...book.getAsks().keys()]];

beforeEach(() => {
  book = new OrderBookState();
});

test("changes from before the snapshot are applied in their order, except those that it contains", () => {
  for (const early of [diff(13, 14, [[99, 4]]), diff(11, 12, [[99, 3]]), diff(5, 10, [[98, 9]])])
    expect(book.handleDiff(early)).toBe("buffered");
  expect(snapshot(10, [[99, 1]], [[101, 1]])).toBe(true);
  expect([...book.getBids()]).toEqual([[99, 4]]);
  expect(book.getLastUpdateId()).toBe(14);
  expect(book.mid()).toBe(100);
});

test("a missing change is detected, and the change after the gap is applied to the next snapshot", () => {
  snapshot(10, [[99, 1]], [[101, 1]]);
  expect(book.handleDiff(diff(8, 10, [[99, 0]]))).toBe("dropped");
  expect(book.handleDiff(diff(9, 11, [[99, 2]]))).toBe("applied");
  expect(book.handleDiff(diff(13, 13, [[98, 5]]))).toBe("gap");
  expect(book.isSynced()).toBe(false);
  // A snapshot from before the gap doesn't close the gap.
  expect(snapshot(11, [[99, 2]], [[101, 1]])).toBe(false);
  book.handleDiff(diff(14, 14, [], [[101, 0]]));
  expect(snapshot(13, [[98, 5]], [[101, 1]])).toBe(true);
  expect(prices()).toEqual([[98], []]);
  expect(book.mid()).toBe(98);
});

test("a snapshot replaces the levels in its range, removes those that the price has passed, and keeps far ones", () => {
  const far: DepthLevel[] = [
    [80, 1],
    [95, 1],
    [97, 1],
  ];
  snapshot(1, far, [
    [98, 1],
    [130, 1],
  ]);
  // The price has risen above the old asks.
  snapshot(
    2,
    [
      [110, 1],
      [90, 1],
    ],
    [[112, 1]],
  );
  expect(prices()).toEqual([
    [80, 110, 90],
    [130, 112],
  ]);
  // The price has fallen below the old bids.
  snapshot(3, [[60, 1]], [[62, 1]]);
  expect(prices()).toEqual([[60], [130, 112, 62]]);
  expect(book.isCrossed()).toBe(false);
  // A kept level may no longer exist. This shows when the price reaches the level.
  book.handleDiff(diff(4, 4, [[115, 1]], [[62, 0]]));
  expect(book.isCrossed()).toBe(true);
});
