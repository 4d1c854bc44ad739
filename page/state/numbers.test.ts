import { expect, test } from "vitest";
import { decimalsOf } from "./numbers";

test.each([
  [1.13, 2],
  // As a sum of prices may come over the line: written in full, it would give every stop eight decimals.
  [1.1300000000000001, 2],
  [0.00000012, 8],
  [0.0000004567, 10],
  [113_000, 0],
])("%d is a price with %i decimals", (price, decimals) => {
  expect(decimalsOf(price)).toBe(decimals);
});
