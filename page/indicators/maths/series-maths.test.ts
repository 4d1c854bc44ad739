import { describe, expect, test } from "vitest";
import type { Candle } from "../../state/types";
import { dema, ema, emaFromFirstValue, hma, sma, tema, type Values, wma } from "./averages";
import {
  atr,
  barPrice,
  bollinger,
  bollingerBandwidth,
  cci,
  chaikinMoneyFlow,
  donchian,
  keltner,
  momentum,
  onBalanceVolume,
  williamsR,
} from "./studies";

const wave = Array.from({ length: 40 }, (_, at) => 100 + Math.sin(at) * 5 + at);
const bar = (close: number, volume?: number, high = close + 1, low = close - 1): Candle => ({
  time: close,
  open: close,
  high,
  low,
  close,
  ...(volume === undefined ? {} : { volume }),
});
const firstValueAt = (values: Values) => values.findIndex((value) => value !== null);

describe("averages", () => {
  test.each<[string, Values, Values]>([
    ["sma", sma([1, 2, 3, 4], 2), [null, 1.5, 2.5, 3.5]],
    ["sma over a gap", sma([1, null, 3], 2), [null, 0.5, 1.5]],
    ["ema", ema([1, 2, 3, 4], 3), [null, null, 2, 3]],
    ["ema of one", ema([1, null, 3], 1), [1, 0, 3]],
    ["ema of nothing", ema([1, 2], 0), [null, null]],
    ["ema of too few", ema([1, 2], 3), [null, null]],
    ["ema after a warm-up", emaFromFirstValue([null, 2, 4, null], 2), [null, null, 3, 1]],
    ["wma", wma([1, 2, 3], 3), [null, null, 14 / 6]],
  ])("%s", (_, values, expected) => expect(values).toEqual(expected));

  test.each([
    ["hma", hma(wave, 9), 10],
    ["dema", dema(wave, 10), 18],
    ["tema", tema(wave, 10), 27],
  ])("%s begins after its warm-up", (_, values, first) => {
    expect(firstValueAt(values)).toBe(first);
    expect(values.slice(first)).not.toContain(null);
    // They follow the series closely; the zeros of the warm-up would pull them far off.
    expect(Math.abs((values[first] as number) - (wave[first] as number))).toBeLessThan(10);
  });
});

describe("studies", () => {
  test("an even series has no width", () => {
    const even = new Array(30).fill(1.1);
    const { upper, lower } = bollinger(even, 20, 2);
    expect(upper[29]).toBeCloseTo(1.1, 10);
    expect(lower[29]).toBeCloseTo(1.1, 10);
    expect(bollingerBandwidth(even, 20, 2)[29]).toBeCloseTo(0, 10);
    expect(bollingerBandwidth([-1, 1, -1, 1], 2, 2)).toEqual([null, null, null, null]);
    const evenBars = even.map((price) => bar(price, 0, price, price));
    expect(cci(evenBars, 14).slice(13)).toEqual(new Array(17).fill(0));
    expect(williamsR(evenBars, 14)[20]).toBe(-50);
    expect(chaikinMoneyFlow(evenBars, 14)[20]).toBe(0);
  });

  test("channels", () => {
    const bars = [bar(10), bar(12), bar(11)];
    expect(donchian(bars, 2)).toEqual({ upper: [null, 13, 13], middle: [null, 11, 11.5], lower: [null, 9, 10] });
    expect(atr(bars, 2)).toEqual([null, 2.5, 2.25]);
    expect(keltner(bars, 1, 2, 2)).toEqual({ upper: [null, 17, 15.5], middle: [10, 12, 11], lower: [null, 7, 6.5] });
  });

  test("oscillators", () => {
    const bars = [bar(10, 5), bar(11, 6), bar(11, 7), bar(9, 8)];
    expect(onBalanceVolume(bars)).toEqual([0, 6, 6, -2]);
    expect(onBalanceVolume([...bars.slice(0, 2), null, bar(9, 8)])).toEqual([0, 6, null, 0]);
    expect(momentum([1, 4, null], 1)).toEqual([null, 3, -4]);
    expect(williamsR([bar(10, 0, 10, 8), bar(8, 0, 10, 8)], 1)).toEqual([0, -100]);
    expect(chaikinMoneyFlow([bar(10, 5, 10, 8), bar(8, 15, 10, 8)], 2)).toEqual([null, -0.5]);
  });

  test("an unknown price source is the close", () => {
    const candle = { time: 0, open: 1, high: 4, low: 2, close: 3 };
    expect(["hl2", "hlc3", "ohlc4", "open", "toString"].map((source) => barPrice(candle, source))).toEqual([
      3, 3, 2.5, 1, 3,
    ]);
  });
});
