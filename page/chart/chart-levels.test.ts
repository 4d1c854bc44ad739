import { expect, test } from "vitest";
import type { Candle } from "../state/types";
import { averageBreakEvenPrice, findSwingLevels } from "./chart-levels";

const barsOf = (highs: number[]): Candle[] =>
  highs.map((high, time) => ({ time, open: high, high, low: high - 10, close: high }));

test.each([
  ["the newest high and low around the price", [5, 4, 3, 9, 3, 4, 5, 1, 5, 6, 7], { swingHigh: 9, swingLow: -9 }],
  [
    "after a fall, an older high that is still above the price, and an older low that is still below it",
    [30, 29, 28, 14, 28, 29, 30, 60, 30, 29, 28, 27, 28, 29, 30, 14, 13, 12, 11],
    { swingHigh: 30, swingLow: 4 },
  ],
  ["two equal highs side by side don't count", [1, 2, 3, 9, 9, 3, 2, 1, 0], { swingHigh: 9, swingLow: -10 }],
  [
    "without a swing, the highest and lowest price of the last 30 bars",
    Array.from({ length: 50 }, (_, at) => at),
    { swingHigh: 49, swingLow: 10 },
  ],
  ["nothing without bars", [], { swingHigh: null, swingLow: null }],
])("swing levels: %s", (_, highs, levels) => expect(findSwingLevels(barsOf(highs))).toEqual(levels));

const long = (size: number, breakEvenPrice?: number) => ({ holdSide: "long", size, breakEvenPrice });
const short = (size: number, breakEvenPrice: number) => ({ holdSide: "short", size, breakEvenPrice });

test.each([
  ["the mean of all long positions", [long(2, 100), long(1, 103), long(5, 0), long(5)], 101],
  ["none if long and short have the same size", [long(1, 100), short(1, 110)], null],
  ["of long and short together, if it is near one side's own break-even", [long(3, 100), short(1, 110)], 95],
  ["none if it would be far from the break-evens of both sides", [long(1.2, 100), short(1, 90)], null],
  ["none without positions", [], null],
])("common break-even: %s", (_, positions, price) => expect(averageBreakEvenPrice(positions)).toBe(price));
