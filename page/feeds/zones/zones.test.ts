/*
 * Runs the zone functions on small hand-made books, liquidations and recorded frames whose results
 * can be worked out by hand. Most prices lie near `MID`, and the helpers turn dollars into
 * quantities, because the zone code multiplies price by quantity again. Most tests are independent
 * calls, but the tracker test feeds one tracker a sequence of looks, so the order and the minutes
 * of its calls matter.
 */
import { expect, test } from "vitest";
import { detectBookZones, detectLiquidationZones } from "./liquidity-zones";
import { formatPriceRange } from "./price-range-text";
import type { LiquidityZone } from "./zone";
import { framesWithMostSources, mergeFramesPerMinute, zoneAgeMinutes } from "./zone-age";
import { selectTopZones, strongestZones } from "./zone-choice";
import { LiquidityZoneTracker } from "./zone-tracker";
import { splitAtValleys } from "./zones-from-buckets";

const MID = 100_000;
const book = (bids: [number, number][], asks: [number, number][] = []) => ({
  bids: new Map(bids),
  asks: new Map(asks),
});
/**
 * Levels are 50 apart, and each quantity is dollars divided by price, so every level is worth the
 * given dollars.
 */
const run = (from: number, usd: number[]) =>
  usd.map((value, at): [number, number] => [from + at * 50, value / (from + at * 50)]);
const extentOf = ({ side, priceLow, priceHigh, buckets }: LiquidityZone) => [side, priceLow, priceHigh, buckets];

test("an empty bucket separates two walls, and the orders of several books are added up", () => {
  const zones = detectBookZones(
    [
      book([
        [99_800, 1],
        [99_901, 2],
      ]),
      book(
        [[99_949, 3]],
        [
          [116_000, 9],
          [100_100, 1],
        ],
      ),
    ],
    50,
    MID,
  );
  // The bids at 99901 and 99949 share the bucket that starts at 99900. It starts 100 after the one
  // at 99800, more than 1.5 buckets of 50, so the two stay separate.
  expect(zones.map(extentOf)).toEqual([
    ["bid", 99_800, 99_850, 1],
    ["bid", 99_900, 99_950, 1],
    ["ask", 100_100, 100_150, 1],
  ]);
  expect(zones[1]?.notionalUsd).toBe(2 * 99_901 + 3 * 99_949);
  expect(detectBookZones([book([[99_800, 1]])], 50, null)).toEqual([]);
});

// With peaks of 10, a valley must be below 3.5, so 2 splits and 4 doesn't. Of two low buckets in a
// row only the first is a cut, and the last bucket is never one.
test.each([
  [
    [10, 2, 10],
    [[10], [2, 10]],
  ],
  [[10, 4, 10], [[10, 4, 10]]],
  [
    [10, 1, 1, 10],
    [[10], [1, 1, 10]],
  ],
  [
    [10, 1, 9, 1, 10],
    [[10], [1, 9], [1, 10]],
  ],
  [[10, 1], [[10, 1]]],
])("buckets of %j are split into %j", (usd, pieces) => {
  const cluster = usd.map((value, at) => [at, value] as const);
  expect(splitAtValleys(cluster).map((piece) => piece.map(([, value]) => value))).toEqual(pieces);
});

test("a wide wall keeps the eight buckets around its peak with the most money, without thin ends", () => {
  const [wide] = detectBookZones([book(run(100_000, [5, 5, 5, 5, 6, 9, 6, 6, 6, 6, 5, 5]))], 50, MID);
  // The width limit is 0.4% of 100275, or 401, which is eight buckets of 50. The windows from the
  // third, fourth and fifth bucket all hold 49, and the first of them wins.
  expect(wide && [...extentOf(wide), wide.peakPrice]).toEqual(["bid", 100_100, 100_500, 8, 100_275]);
  const [trimmed] = detectBookZones([book(run(99_000, [2, 3, 10, 4, 2]))], 50, MID);
  // Ends below a quarter of the peak, here 2.5, are trimmed, so both 2s go and the 3 stays.
  expect(trimmed && extentOf(trimmed)).toEqual(["bid", 99_050, 99_200, 3]);
  const [fine] = detectBookZones([book([[0.2, 1]])], 0.1, 0.2);
  // Adding 0.2 and 0.1 directly would give 0.30000000000000004, so this checks that the end is
  // rounded to a bucket start.
  expect([fine?.priceLow, fine?.priceHigh]).toEqual([0.2, 0.3]);
});

test("liquidations of the last six hours form zones, the longs first", () => {
  const now = 1e12;
  const event = { ts: now, price: 60_010, side: "long" as const, notionalUsdt: 5 };
  const zones = detectLiquidationZones(
    [
      { ...event, side: "short" },
      event,
      { ...event, ts: now + 61_000 },
      { ...event, ts: now - 21_600_001 },
      { ...event, notionalUsdt: null },
    ],
    50,
    now,
  );
  expect(zones.map(({ side, notionalUsd }) => [side, notionalUsd])).toEqual([
    ["liq_long", 5],
    ["liq_short", 5],
  ]);
});

const zone = (usd: number, low = 99_000, side: LiquidityZone["side"] = "bid"): LiquidityZone => ({
  kind: side === "bid" || side === "ask" ? "book" : "liquidation",
  side,
  priceLow: low,
  priceHigh: low + 50,
  price: low + 25,
  peakPrice: low + 25,
  notionalUsd: usd,
  buckets: 1,
});

test("only the five largest zones are chosen without a minimum, and the largest near the price are highlighted", () => {
  const sizes = (...choice: [number | null, number]) =>
    selectTopZones(
      [1, 6, 3, 2, 5, 4].map((usd) => zone(usd)),
      ...choice,
    ).map(({ notionalUsd }) => notionalUsd);
  expect(sizes(null, 8)).toEqual([6, 5, 4, 3, 2]);
  expect(sizes(5, 8)).toEqual([6, 5]);
  expect(sizes(1, 3)).toEqual([6, 5, 4]);
  const [largest, second, third, far, liquidated] = [
    zone(9),
    zone(8),
    zone(7),
    zone(99, 97_900),
    zone(1, 90_000, "liq_long"),
  ];
  const all = [third, far, largest, liquidated, second];
  // The reach is 1.5% of the price, so walls must touch 98500 to 101500. The largest wall ends at
  // 97950 and is left out, while the liquidation zone is kept at any distance.
  expect(strongestZones(all, MID, 2)).toEqual(new Set([liquidated, largest, second]));
  expect(strongestZones(all, MID, 0)).toBeNull();
});

test("a wall is as old as the minutes in a row that contain half of its money", () => {
  const now = 1e12;
  const frames = (minutes: number, usdAt: (minutesAgo: number) => number) =>
    Array.from({ length: minutes }, (_, at) => {
      const ago = minutes - 1 - at;
      return { ts: now - ago * 60_000, b: [[99_000, usdAt(ago) / 99_000]] as [number, number][], a: [] };
    });
  expect(
    zoneAgeMinutes(
      frames(40, () => 100),
      zone(100),
      now,
    ),
  ).toBe(30);
  expect(
    zoneAgeMinutes(
      frames(40, (ago) => (ago < 7 ? 50.1 : 49)),
      zone(100),
      now,
    ),
  ).toBe(7);
  // The books from three and four minutes ago are missing, so the count stops after three. A
  // single missing book would pass, because a frame may be 90 seconds late.
  expect(
    zoneAgeMinutes(
      frames(9, () => 100).filter((_, at) => at !== 4 && at !== 5),
      zone(100),
      now,
    ),
  ).toBe(3);
  expect(
    zoneAgeMinutes(
      frames(9, () => 100),
      zone(100),
      now + 241_000,
    ),
  ).toBeNull();
  expect(
    zoneAgeMinutes(
      frames(9, () => 100),
      zone(100, 99_000, "liq_long"),
      now,
    ),
  ).toBeNull();
});

test("the recorded books of a minute are added up, and minutes without some exchange are left out", () => {
  const frame = (ts: number, quantity: number) => ({ ts, b: [[9, quantity]] as [number, number][], a: [] });
  expect(mergeFramesPerMinute([[frame(60_000, 1), frame(120_000, 1)], [frame(61_500, 2)]])).toEqual([
    frame(60_000, 3),
    frame(120_000, 1),
  ]);
  const frames = [frame(1, 1), frame(2, 1), frame(3, 1)];
  // The third frame has no entry, so it counts as having no sources.
  expect(
    framesWithMostSources(frames, [
      { ts: 1, quellen: ["a"] },
      { ts: 2, quellen: ["a", "b"] },
    ]),
  ).toEqual([frame(2, 1)]);
  expect(framesWithMostSources(frames, [])).toBe(frames);
});

test("a wall that disappears is reported once: as traded if the price reached it, else as pulled", () => {
  const tracker = new LiquidityZoneTracker();
  const look = (minute: number, zones: LiquidityZone[], mid = MID, name = "spot") =>
    tracker
      .update(name, zones, mid, minute * 60_000, 100)
      .map(({ end, usdBefore, usdNow }) => [end, usdBefore, usdNow]);
  const ask = (usd: number) => zone(usd, 100_500, "ask");
  expect(look(0, [zone(500), ask(500)])).toEqual([]);
  expect(look(1, [zone(500), ask(500)], 100_481)).toEqual([]);
  // This compares with minute 0. Exactly half of 500 counts as gone, but 251 doesn't.
  expect(look(2, [zone(250), ask(251)])).toEqual([["pulled", 500, 250]]);
  // The price of 100481 at minute 1 still counts, because it is within 0.02% of the ask's lower
  // edge. The bid has shrunk further but was already reported.
  expect(look(2.5, [zone(200), ask(200)])).toEqual([["traded", 500, 200]]);
  expect(look(3, [zone(100), ask(100)])).toEqual([]);
  // The wall held 500 three minutes earlier, so 600 is a growth of 0.2.
  expect(tracker.trendOf(zone(600))).toBeCloseTo(0.2);
  expect(tracker.trendOf(zone(600, 90_000))).toBeNull();
  // Another book has other walls, so nothing is compared.
  expect(look(3.5, [], MID, "spot futures")).toEqual([]);
  expect(tracker.trendOf(zone(600))).toBeNull();
});

test.each([
  [95_400, 95_650, "95400-95650"],
  [120.04, 121, "120.0-121.0"],
  [1.5, 2.25, "1.500-2.250"],
  [0.0123, 0.0124, "0.01230-0.01240"],
])("the range from %d to %d is formatted as %s", (low, high, text) => expect(formatPriceRange(low, high)).toBe(text));
