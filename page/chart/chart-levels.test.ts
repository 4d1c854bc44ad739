import { expect, test } from "vitest";
import type { Candle } from "../state/types";
import { averageBreakEvenPrice, findSwingLevels } from "./chart-levels";

const barsOf = (highs: number[]): Candle[] =>
  highs.map((high, time) => ({ time, open: high, high, low: high - 10, close: high }));

test.each([
  ["the newest turning points", [5, 4, 3, 9, 3, 4, 5, 1, 5, 6, 7], { swingHigh: 9, swingLow: -9 }],
  [
    "the last ones on their own side of the price, after a fall",
    [30, 29, 28, 14, 28, 29, 30, 60, 30, 29, 28, 27, 28, 29, 30, 14, 13, 12, 11],
    { swingHigh: 30, swingLow: 4 },
  ],
  ["two equal highs are none", [1, 2, 3, 9, 9, 3, 2, 1, 0], { swingHigh: 9, swingLow: -10 }],
  [
    "without one: the extremes of the last 30 bars",
    Array.from({ length: 50 }, (_, at) => at),
    { swingHigh: 49, swingLow: 10 },
  ],
  ["no bars", [], { swingHigh: null, swingLow: null }],
])("swing levels: %s", (_, highs, levels) => expect(findSwingLevels(barsOf(highs))).toEqual(levels));

const long = (size: number, breakEvenPrice?: number) => ({ holdSide: "long", size, breakEvenPrice });
const short = (size: number, breakEvenPrice: number) => ({ holdSide: "short", size, breakEvenPrice });

test.each([
  ["the mean of one side", [long(2, 100), long(1, 103), long(5, 0), long(5)], 101],
  ["a hedge that cancels out", [long(1, 100), short(1, 110)], null],
  ["a hedge near one side", [long(3, 100), short(1, 110)], 95],
  ["a hedge far from both", [long(1.2, 100), short(1, 90)], null],
  ["nothing open", [], null],
])("common break-even: %s", (_, positions, price) => expect(averageBreakEvenPrice(positions)).toBe(price));
