import type { BookLevel, BookSnapshot } from "../../feeds/streams/books";

const TOO_SMALL = 1e-12;
/**
 * Rounds a number from 1 to 10 to a usual price step. Each entry is [limit, step]: the first limit above the number
 * gives the step.
 */
const ROUND = [
  [1.5, 1],
  [2.25, 2],
  [3.5, 2.5],
  [7.5, 5],
  [Number.POSITIVE_INFINITY, 10],
] as const;

/**
 * Returns the smallest price step of an order book. The differences between its prices contain rounding errors, so the
 * result is rounded to 1, 2, 2.5 or 5 times a power of ten.
 */
export function detectTickSize({ asks, bids }: Pick<BookSnapshot, "asks" | "bids">): number {
  const gap = Math.min(smallestGap(asks), smallestGap(bids));
  const price = asks[0]?.price ?? bids[0]?.price ?? 1;
  const raw = Number.isFinite(gap) ? gap : Math.max(price * 1e-5, 1e-8);
  const power = Math.floor(Math.log10(raw));
  const digit = raw / 10 ** power;
  const [, step] = ROUND.find(([below]) => digit < below) ?? ROUND[0];
  return Number(`${step}e${power}`);
}

function smallestGap(levels: readonly BookLevel[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (let index = 1; index < levels.length; index++) {
    const gap = Math.abs((levels[index] as BookLevel).price - (levels[index - 1] as BookLevel).price);
    if (gap > TOO_SMALL && gap < least) least = gap;
  }
  return least;
}
