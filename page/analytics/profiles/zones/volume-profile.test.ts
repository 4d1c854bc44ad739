import { expect, test } from "vitest";
import { computeVolumeProfile } from "./volume-profile";

const candle = (low: number, high: number, volume: number, close = high) => ({
  time: 0,
  open: low,
  high,
  low,
  close,
  volume,
});

test("a candle's volume is spread over its range, and between equal zones the value area grows upwards", () => {
  const profile = computeVolumeProfile([candle(100, 110, 100)], { buckets: 10 });
  expect(profile).toMatchObject({ poc: 100.5, val: 100, vah: 107, totalVolume: 100, maxBucketVolume: 10 });
});

test("the zones contain the volume of all candles", () => {
  const candles = Array.from({ length: 200 }, (_, at) => candle(100 + (at % 37), 103 + (at % 37) + (at % 5), at));
  for (const distribution of ["range", "close"] as const) {
    const { buckets, totalVolume } = computeVolumeProfile(candles, { buckets: 17, distribution });
    const sum = buckets.reduce((total, { volume }) => total + volume, 0);
    expect(sum).toBeCloseTo((199 * 200) / 2, 6);
    expect(totalVolume).toBeCloseTo(sum, 6);
  }
});

test("zones with much or little volume are marked, empty zones are not", () => {
  const candles = [candle(0, 0, 10), candle(1, 1, 2), candle(3, 3, 1)];
  const { buckets } = computeVolumeProfile(candles, { buckets: 4 });
  expect(buckets.map(({ isHvn, isLvn }) => (isHvn ? "much" : isLvn ? "little" : ""))).toEqual([
    "much",
    "little",
    "",
    "little",
  ]);
});

test("candles at a single price, and candles without volume, also have a profile", () => {
  const flat = computeVolumeProfile([candle(50, 50, 3)]);
  expect(flat.priceMax).toBeCloseTo(50.005);
  expect(flat.buckets[0]?.volume).toBe(3);
  const silent = computeVolumeProfile([candle(1, 2, 0)]);
  expect(silent).toMatchObject({ priceMin: 1, priceMax: 2, poc: null, vah: null, val: null });
  expect(silent.buckets.some(({ inValueArea, isHvn, isLvn }) => inValueArea || isHvn || isLvn)).toBe(false);
  expect(computeVolumeProfile([]).buckets).toEqual([]);
});
