import { parseDepthDiff } from "../page/feeds/books/depth-records";
import { OrderBookState } from "../page/feeds/books/order-book-state";
import type { Row } from "./row";

const LEVELS = 5000;
const DIFFS = 1000;
const CHANGED = 100;
const ROUNDS = 5;
const MID = 95_400;

export const row: Row = {
  name: `${DIFFS} diffs of ${2 * CHANGED} levels taken into a book of ${2 * LEVELS}`,
  unit: "ms",
  against: "only reading them as JSON",
  async measure() {
    const diffs = Array.from({ length: DIFFS }, (_, at) => JSON.stringify(diffAt(at)));
    const fastest = (work: () => void) => Math.min(...Array.from({ length: ROUNDS }, () => timeOf(work)));
    return {
      value: fastest(() => follow(diffs)),
      baseline: fastest(() => {
        for (const diff of diffs) JSON.parse(diff);
      }),
    };
  },
};

function follow(diffs: readonly string[]): void {
  const book = new OrderBookState();
  const side = (direction: number) =>
    Array.from({ length: LEVELS }, (_, at): [number, number] => [MID + direction * (at + 1), 1]);
  book.applySnapshot({ lastUpdateId: 0, bids: side(-1), asks: side(1) });
  for (const text of diffs) {
    const diff = parseDepthDiff(JSON.parse(text));
    if (!diff || book.handleDiff(diff) !== "applied") throw new Error("A diff was not taken");
  }
}

/** Returns an update that adds and removes levels in all parts of the order book. */
function diffAt(at: number): object {
  const changes = (direction: number) =>
    Array.from({ length: CHANGED }, (_, index) => {
      const price = MID + direction * (1 + ((at * 37 + index * 53) % LEVELS));
      return [price.toFixed(2), (at + index) % 3 === 0 ? "0" : "1.25000"];
    });
  return { e: "depthUpdate", U: at + 1, u: at + 1, b: changes(-1), a: changes(1) };
}

function timeOf(work: () => void): number {
  const begin = performance.now();
  work();
  return performance.now() - begin;
}
