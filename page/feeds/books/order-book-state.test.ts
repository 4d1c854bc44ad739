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

test("diffs that came before the snapshot follow it in their order, without those it knows", () => {
  for (const early of [diff(13, 14, [[99, 4]]), diff(11, 12, [[99, 3]]), diff(5, 10, [[98, 9]])])
    expect(book.handleDiff(early)).toBe("buffered");
  expect(snapshot(10, [[99, 1]], [[101, 1]])).toBe(true);
  expect([...book.getBids()]).toEqual([[99, 4]]);
  expect(book.getLastUpdateId()).toBe(14);
  expect(book.mid()).toBe(100);
});

test("a missing diff is noticed, and the one that showed it follows the next snapshot", () => {
  snapshot(10, [[99, 1]], [[101, 1]]);
  expect(book.handleDiff(diff(8, 10, [[99, 0]]))).toBe("dropped");
  expect(book.handleDiff(diff(9, 11, [[99, 2]]))).toBe("applied");
  expect(book.handleDiff(diff(13, 13, [[98, 5]]))).toBe("gap");
  expect(book.isSynced()).toBe(false);
  // One from before the gap doesn't join on.
  expect(snapshot(11, [[99, 2]], [[101, 1]])).toBe(false);
  book.handleDiff(diff(14, 14, [], [[101, 0]]));
  expect(snapshot(13, [[98, 5]], [[101, 1]])).toBe(true);
  expect(prices()).toEqual([[98], []]);
  expect(book.mid()).toBe(98);
});

test("a snapshot clears its own reach and what the price has left behind, and keeps far walls", () => {
  const far: DepthLevel[] = [
    [80, 1],
    [95, 1],
    [97, 1],
  ];
  snapshot(1, far, [
    [98, 1],
    [130, 1],
  ]);
  // The price rose past the old asks.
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
  // And fell below the old bids.
  snapshot(3, [[60, 1]], [[62, 1]]);
  expect(prices()).toEqual([[60], [130, 112, 62]]);
  expect(book.isCrossed()).toBe(false);
  // A wall that was kept may long be gone: when the price gets there, it shows.
  book.handleDiff(diff(4, 4, [[115, 1]], [[62, 0]]));
  expect(book.isCrossed()).toBe(true);
});
