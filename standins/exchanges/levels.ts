import type { Listing } from "../market/listings";
import { priceText, sizeText } from "./pairs";

/** Returns the new and changed levels. Levels that have disappeared get the size 0. */
export function changesOf(
  before: ReadonlyMap<number, number>,
  after: ReadonlyMap<number, number>,
): Map<number, number> {
  const changes = new Map<number, number>();
  for (const price of before.keys()) if (!after.has(price)) changes.set(price, 0);
  for (const [price, size] of after) if (before.get(price) !== size) changes.set(price, size);
  return changes;
}

export function levelTexts(listing: Listing, levels: ReadonlyMap<number, number>): [price: string, size: string][] {
  return Array.from(levels, ([price, size]) => [priceText(listing, price), size === 0 ? "0" : sizeText(listing, size)]);
}
