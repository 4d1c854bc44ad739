import { describe, expect, test } from "vitest";
import { Study } from "../../feeds/maths/study";
import type { Candle } from "../../state/types";
import { runIndicator } from "../engine/run-indicator";
import { testBars } from "../engine/test-bars";
import { divergenceLines } from "../maths/divergence-lines";
import { columnColour } from "./column-colour";

type Prices = [high: number, low: number, close: number, volume?: number];

const HOUR = 3600;
/** 2024-01-01 at 0:00 UTC. */
const MONDAY = 1_704_067_200;

const barsOf = (prices: readonly Prices[], seconds = HOUR): Candle[] =>
  prices.map(([high, low, close, volume = 1], at) => {
    return { time: MONDAY + at * seconds, open: close, high, low, close, volume };
  });

/** Returns the values of each slot for all bars, with null where a bar has no value. */
function shown(defId: string, params: Record<string, number | string | boolean>, bars: readonly Candle[]) {
  const { slots } = runIndicator({ defId, params }, bars);
  const numbers = (value: (at: number) => number) =>
    bars.map((_, at) => (Number.isNaN(value(at)) ? null : Math.round(value(at) * 1e9) / 1e9));
  return Object.fromEntries(slots.map(({ slot, output }) => [slot, numbers(output.value)]));
}

const flat = (count: number): Prices[] => Array.from({ length: count }, () => [10, 10, 10, 0]);
const rising = (count: number): Prices[] => Array.from({ length: count }, (_, at) => [at + 2, at, at + 1]);

test.each<[defId: string, slot: string, bars: Prices[], last: number]>([
  ["rsi", "rsi", flat(20), 50],
  ["rsi", "rsi", rising(20), 100],
  ["stochastic", "k", flat(20), 50],
  ["williams_r", "wr", flat(20), -50],
  ["mfi", "mfi", flat(20), 50],
  ["mfi", "mfi", rising(20), 100],
  ["cci", "cci", flat(30), 0],
  ["cmf", "cmf", flat(30), 0],
  ["adx", "adx", flat(30), 0],
  ["bbw", "bbw", flat(30), 0],
  ["obv", "obv", rising(5), 4],
])("%s %s has a defined value when prices don't move or only rise", (defId, slot, bars, last) => {
  expect(shown(defId, {}, barsOf(bars))[slot]?.at(-1)).toBe(last);
});

test.each<[defId: string, slot: string, first: number]>([
  ["hma", "hma", 22],
  ["dema", "dema", 38],
  ["tema", "tema", 57],
  ["rsi", "rsi", 14],
  ["rsi", "ma", 27],
  ["macd", "macd", 25],
  ["macd", "signal", 33],
  ["stochastic", "d", 15],
  ["adx", "plusDI", 14],
  ["adx", "adx", 27],
  ["atr", "atr", 13],
  ["supertrend", "down", 9],
  ["wellenanker", "histogram", 41],
])("%s %s has its first value as soon as there are enough bars", (defId, slot, first) => {
  const values = shown(defId, {}, barsOf(rising(80)))[slot];
  expect(values?.findIndex((value) => value !== null)).toBe(first);
});

describe("parabolic sar", () => {
  const params = { accelStart: 0.1, accelStep: 0.1, accelMax: 0.2 };
  test.each<[string, Prices[], (number | null)[]]>([
    [
      "follows the price, never enters the range of the last two bars, and changes sides",
      [
        [11, 9, 10],
        [13, 11, 12],
        [15, 12, 14],
        [17, 14, 16],
        [15, 10, 11],
        [12, 8, 9],
      ],
      [null, 9, 9, 10.2, 17, 17],
    ],
    [
      "can change sides on the very first bar",
      [
        [11, 9, 10],
        [12, 8, 10],
      ],
      [null, 8],
    ],
  ])("%s", (_, bars, expected) => expect(shown("psar", params, barsOf(bars)).sar).toEqual(expected));
});

describe("pivot points", () => {
  // Two days with two bars each. On the first day, the price was between 90 and 110, and the close was 100.
  const days: Prices[] = [
    [110, 95, 105],
    [108, 90, 100],
    [101, 99, 100],
    [120, 99, 110],
  ];
  const bars = barsOf(days, 43_200);
  const last = (params: Record<string, string | boolean>) =>
    Object.entries(shown("pivots", { zeitraum: "tag", zeige_m2: true, ...params }, bars)).flatMap(([slot, values]) =>
      values[3] === null ? [] : [`${slot} ${values[3]}`],
    );

  test.each([
    ["classic", ["p 100", "r1 110", "r2 120", "r3 130", "s1 90", "s2 80", "s3 70", "m2 95"]],
    ["fibonacci", ["p 100", "r1 107.64", "r2 112.36", "r3 120", "s1 92.36", "s2 87.64", "s3 80", "m2 96.18"]],
  ])("%s", (method, levels) => expect(last({ method })).toEqual(levels));

  test("use the whole of Friday on Monday, as in MetaTrader", () => {
    // By the account's clock, the market opens on Monday at midnight. In UTC, it is still Sunday then.
    const hours = testBars(140);
    const context = { symbol: "EURUSD", timeframe: "H1", quelle: null, marktTyp: null, barsAhead: 2 * HOUR };
    const [pivot] = runIndicator({ defId: "pivots", params: { zeitraum: "tag" } }, hours, context).slots;
    const friday = hours.slice(96, 120);
    const high = Math.max(...friday.map((bar) => bar.high));
    const low = Math.min(...friday.map((bar) => bar.low));
    expect(pivot?.output.value(139)).toBe((high + low + (friday.at(-1)?.close ?? 0)) / 3);
  });

  test("use the prices of the period before, and are shown for the chosen number of periods", () => {
    expect(shown("pivots", { zeitraum: "tag" }, bars).p).toEqual([null, null, 100, 100]);
    const month = barsOf(rising(60), 43_200);
    const values = shown("pivots", { zeitraum: "tag", anzahl: 1 }, month).p ?? [];
    expect(values.findIndex((value) => value !== null)).toBe(58);
  });
});

test("the money flow index follows the direction of the price, even if prices are negative", () => {
  const bars = barsOf([
    [-30, -30, -30, 1],
    [-20, -20, -20, 1],
    [-60, -60, -60, 1],
  ]);
  // Without the signs, the flow is 20 in the rising bar and 60 in the falling bar, so the index is 20 / 80 = 25 %.
  expect(shown("mfi", { period: 2 }, bars).mfi).toEqual([null, null, 25]);
});

test("the start of a new period is marked even if the period's line is hidden", () => {
  const bars = barsOf(rising(6), 43_200);
  const { slots } = runIndicator({ defId: "eroeffnung", params: { zeige_tag: false, zeige_woche: true } }, bars);
  const [day, week] = slots.map(({ output }) => output);
  expect(bars.map((_, at) => day?.starts?.(at))).toEqual([true, false, true, false, true, false]);
  expect(day?.value(2)).toBeNaN();
  expect(week?.value(5)).toBe(1);
});

test("the colour of a column depends on its side of zero and on its direction", () => {
  const heights = [1, 2, 2, -2, -1];
  const colours = { risingAbove: "A", fallingAbove: "a", risingBelow: "B", fallingBelow: "b" };
  const colour = columnColour((at) => heights[at] ?? Number.NaN, colours);
  expect(heights.map((_, at) => colour(at)).join("")).toBe("aAabB");
});

test("vwap starts again each day, and has no value without volume", () => {
  const bars = barsOf(
    [
      [10, 10, 10, 0],
      [12, 12, 12, 3],
      [8, 8, 8, 1],
      [20, 20, 20, 1],
    ],
    28_800,
  );
  const { vwap, upper, lower } = shown("vwap_bands", {}, bars);
  expect(vwap).toEqual([null, 12, 11, 20]);
  expect([upper?.[2], lower?.[2]]).toEqual([12.732050808, 9.267949192]);
  expect([upper?.[3], lower?.[3]]).toEqual([20, 20]);
});

test("an invalid value of a parameter is replaced by the default", () => {
  const bars = barsOf(rising(30));
  expect(shown("sma", { period: "5", source: "gone" }, bars)).toEqual(shown("sma", {}, bars));
});

describe("divergence lines", () => {
  /** Returns the indexes and values of a line between two highs of a wave that falls while the price rises. */
  function lineBetween(distance: number, first = 60): number[] {
    const wave = new Map([
      [10, first],
      [10 + distance, 40],
    ]);
    const study = new Study(barsOf(rising(100)));
    const { value: line } = divergenceLines(study, {
      between: "highs",
      wave: (at) => (at < 0 || at > study.last ? Number.NaN : (wave.get(at) ?? 0)),
      price: study.high,
      width: 5,
      distance: [6, 61],
      startsAt: (value) => value >= 53,
    });
    study.computeFrom(0);
    return study.bars.flatMap((_, at) => (Number.isNaN(line(at)) ? [] : [at, line(at)]));
  }

  test.each([
    ["a line connects pivots at the maximum distance", lineBetween(61).length, 124],
    ["no line connects pivots that are further apart", lineBetween(62).length, 0],
    ["no line starts where the wave is too low", lineBetween(20, 52).length, 0],
    // The second high is only 5 bars (the `width`) after the higher first one, so the second high isn't a pivot.
    ["no line connects highs that are too close", lineBetween(5).length, 0],
  ])("%s", (_, length, expected) => expect(length).toBe(expected));

  test("run straight from pivot to pivot", () => {
    expect(lineBetween(10).slice(0, 4)).toEqual([10, 60, 11, 58]);
    expect(lineBetween(10).slice(-2)).toEqual([20, 40]);
  });
});

test.each([
  ["eroeffnung", "H1", 3600, 0],
  ["vwap", "H1", 3600, 0],
  // The time of a daily bar is its date, which is the same on every account's clock.
  ["eroeffnung", "D1", 86_400, 10_800],
])("%s on %s bars starts its periods at midnight UTC on every account", (defId, timeframe, seconds, late) => {
  const bars = testBars(300, seconds);
  const valuesOf = (barsAhead: number, shift: number) => {
    const context = { symbol: "XAUUSD", timeframe, quelle: null, marktTyp: null, barsAhead };
    const shifted = bars.map((bar) => ({ ...bar, time: bar.time + shift }));
    const { slots } = runIndicator({ defId, params: { zeige_monat: true } }, shifted, context);
    return slots.map(({ output }) => bars.map((_, at) => output.value(at)));
  };
  expect(valuesOf(10_800, 10_800 - late)).toEqual(valuesOf(0, 0));
});
