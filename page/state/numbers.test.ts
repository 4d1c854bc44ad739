import { expect, test } from "vitest";
import { decimalsOf } from "./numbers";

test.each([
  [1.13, 2],
  // A sum of prices can have such a rounding error. Without rounding, every stop would get eight decimals.
  [1.1300000000000001, 2],
  [0.00000012, 8],
  [0.0000004567, 10],
  [113_000, 0],
])("%d is a price with %i decimals", (price, decimals) => {
  expect(decimalsOf(price)).toBe(decimals);
});
