// @vitest-environment node
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { tradesBetween } from "../../../standins/market/tape";
import { startWorld, type World } from "../../../standins/world";
import { pageGlobals } from "../../../standins/world-client";
import { BITGET_REST_SYMBOLS } from "../../feeds/catalogue";
import { BitgetSpotTradeStream, type MarketTrade } from "../../feeds/streams/trades";
import type { Candle } from "../../state/types";
import { t } from "../../texts";
import { followTrades } from "./follow-trades";
import { analyzeFootprint, bucketTradesByPrice } from "./footprint-candle";
import { type Column, NUMBERS_FROM_HEIGHT, paintFootprint } from "./footprint-column";
import { fittingBuckets } from "./footprint-layer";
import { FootprintStore } from "./footprint-store";
import { Footprints } from "./footprints";
import { missingText } from "./missing-text";
import { footprintTradeSource } from "./trade-source";

let world: World;
beforeAll(async () => {
  world = await startWorld({ seed: 5 });
  const globals = { navigator: { onLine: true }, document: new EventTarget(), ...pageGlobals(world) };
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
});
afterAll(() => world.stop());

const volumeOf = (footprints: Footprints, bar: Candle, buckets = 20) =>
  footprints.of(bar, buckets, 3)?.buckets.reduce((sum, { volume }) => sum + volume, 0) ?? 0;

test("a candle's bands contain all its trades, even after the stream was disconnected", async () => {
  const bars = world.market
    .bars("BTCUSD", "M1", 9)
    .map(([time, open, high, low, close, volume]) => ({ time, open, high, low, close, volume }));
  const running = bars.pop() as Candle;
  const footprints = new Footprints("M1");
  const stop = followTrades("BTCUSD", "bitget", footprints);
  await vi.waitFor(() => expect(footprints.isEmpty).toBe(false), 60_000);
  world.exchanges.bitget.dropSockets();
  const until = Math.min(Date.now() + 2500, (running.time + 60) * 1000 - 1);
  // Wait until the stream is connected again and the trades of the interruption have been loaded.
  await vi.waitFor(() => {
    const traded = tradesBetween(world.market, "BTCUSD", running.time * 1000, until);
    footprints.publish();
    expect(Date.now()).toBeGreaterThan(until);
    expect(volumeOf(footprints, running)).toBeGreaterThanOrEqual(
      traded.reduce((sum, { size }) => sum + size, 0) - 1e-6,
    );
  }, 60_000);
  stop();
  for (const bar of bars.slice(1)) expect(volumeOf(footprints, bar)).toBeCloseTo(bar.volume, 4);
});

test("trades that couldn't be loaded are requested again, and the exchange alone can provide them", async () => {
  const { server, exchanges, market } = world;
  const [fills, records] = ["/api/v2/spot/market/fills-history", "/api/market/history/trades"];
  exchanges.bitget.fail(fills, { status: 429 });
  server.fail(records, { status: 503 });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const footprints = new Footprints("M1");
  const stop = followTrades("BTCUSD", "bitget", footprints);
  const bars = market.bars("BTCUSD", "M1", 4).slice(0, 2);
  const volumes = () =>
    bars.map(([time, open, high, low, close]) => volumeOf(footprints, { time, open, high, low, close }));
  await vi.waitFor(() => expect(server.requests.get(`GET ${records}`)).toBeGreaterThan(0));
  expect(volumes()).toEqual([0, 0]);
  exchanges.bitget.mend(fills);
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1000);
    for (const [at, volume] of volumes().entries()) expect(volume).toBeCloseTo(bars[at]?.[5] ?? 0, 4);
  }, 10_000);
  stop();
  server.mend(records);
  vi.useRealTimers();
});

test.each(Object.keys(BITGET_REST_SYMBOLS))("%s offers a footprint, so it must have live trades", (symbol) => {
  expect(footprintTradeSource("bitget", symbol)).toBe("bitget");
  expect(new BitgetSpotTradeStream(symbol).isAvailable()).toBe(true);
});

const bar: Candle = { time: 60, open: 100, high: 110, low: 100, close: 105 };
const trade = (price: number, size: number, more: Partial<MarketTrade> = {}): MarketTrade => ({
  symbol: "BTCUSD",
  tradeId: "",
  price,
  size,
  side: "buy",
  ts: 61_000,
  ...more,
});

test("new trades are only visible after they have been published", () => {
  const footprints = new Footprints("M1");
  footprints.add(trade(101, 2));
  footprints.add(trade(101, 9, { ts: 59_000 }));
  expect(volumeOf(footprints, bar)).toBe(2);
  footprints.add(trade(104, 3, { side: "sell" }));
  expect(volumeOf(footprints, bar)).toBe(2);
  footprints.publish();
  expect(volumeOf(footprints, bar)).toBe(5);
});

test.each([
  [{ from: 0, to: 130 }, "seit 00:03"],
  [{ from: 125, to: 130 }, "00:02 fehlt"],
  [{ from: 125, to: 600 }, "00:02–00:09 fehlt"],
  [{ from: 125, to: Number.POSITIVE_INFINITY }, "bis 00:02"],
  [{ from: 60, to: Number.POSITIVE_INFINITY }, "bis 00:01"],
])("with the trades of %o missing, the label of a candle from 00:01 is: %s", (missing, text) =>
  expect(missingText(t, "H1", 60, missing)).toBe(text),
);

test("many trades of one day are combined by price, and none is lost", () => {
  const day = { ...bar, time: 0, low: 0, high: 100_000 };
  const footprints = new Footprints("D1");
  for (let at = 0; at < 200_000; at++) footprints.add(trade((at * 7919) % 100_000, 1, { ts: 61_000 + at }));
  const { buckets } = footprints.of(day, 10, 3) ?? { buckets: [] };
  expect(buckets.reduce((sum, { volume }) => sum + volume, 0)).toBe(200_000);
  // A combined price can fall into the neighbouring band, so the volumes are only almost equal.
  for (const { volume } of buckets) expect(Math.abs(volume - 20_000)).toBeLessThan(200);
});

const at = (price: number, buys: number, sells: number) => ({ price, buys, sells });

test.each([
  ["below and above the range", [at(90, 1, 0), at(120, 0, 1)], 110, 4, [0, 3]],
  ["on an edge", [at(105, 1, 0), at(110, 1, 0)], 110, 2.9, [1]],
  ["in a bar with a single price", [at(100, 1, 0), at(101, 1, 0)], 100, 20, [10]],
  ["if the number of bands is negative", [at(104, 1, 0)], 110, -3, [0]],
])("volume is always counted in an existing band: %s", (_, volumes, high, count, expected) => {
  const filled = bucketTradesByPrice(volumes, 100, high, count).filter(({ volume }) => volume > 0);
  expect(filled.map(({ index }) => index)).toEqual(expected);
});

/** Analyses a candle with the given buys and sells in each band, listed from the lowest price up. */
const analysis = (bands: [buys: number, sells: number][], ratio = 3) =>
  analyzeFootprint(
    bucketTradesByPrice(
      bands.map(([buys, sells], index) => at(index + 0.5, buys, sells)),
      0,
      bands.length,
      bands.length,
    ),
    ratio,
  );

test.each([
  [
    "sellers against the buyers one band above",
    [
      [0, 30],
      [10, 0],
      [0, 0],
      [100, 0],
    ],
    [true, false, false],
    [false, false, false],
  ],
  [
    "none if the volume is too small, even without any opposite volume",
    [
      [0, 0],
      [20, 0],
      [0, 0],
      [200, 0],
    ],
    [false, false],
    [false, false],
  ],
  [
    "none across an empty band",
    [
      [0, 100],
      [0, 0],
      [100, 0],
    ],
    [false, false],
    [false, false],
  ],
  [
    "buyers against the sellers one band below",
    [
      [5, 10],
      [60, 0],
    ],
    [false, false],
    [false, true],
  ],
] as const)("imbalances between the bands: %s", (_, bands, sellers, buyers) => {
  const { askImb, bidImb } = analysis(bands as never) ?? {};
  expect([askImb, bidImb]).toEqual([sellers, buyers]);
  expect(analysis(bands as never, 1)).toEqual(analysis(bands as never));
});

test("of two bands with equal volume, the lower one is the point of control", () => {
  expect(
    analysis([
      [1, 0],
      [3, 2],
      [0, 5],
    ]),
  ).toMatchObject({ pocIdx: 1, totalDelta: -3, maxSideVol: 5, maxAbsDelta: 5 });
  expect(analysis([[0, 0]])).toBeNull();
});

test("a candle without room for all bands combines them in equal groups", () =>
  expect([25, 19, 7, 0.5].map((rows) => fittingBuckets(20, rows))).toEqual([20, 10, 5, 1]));

/** Returns the texts of a candle's footprint. Its price bands are just high enough for numbers. */
function paintedTexts(bands: [number, number][], look: Partial<Column>): string[] {
  const bar = { time: 0, open: 0, high: bands.length, low: 0, close: bands.length, volume: 40 };
  const context = { fillRect() {}, strokeRect() {}, measureText: () => ({ width: 10 }), fillText: vi.fn() };
  // The edges of the bands lie between the pixels of the screen.
  const series = { priceToCoordinate: (price: number) => 0.3 + (bar.high - price) * (NUMBERS_FROM_HEIGHT + 0.1) };
  const colours = { background: "#000000", ink: "#ffffff", bull: "#00ff00", bear: "#ff0000" };
  const column = { context, series, height: 900, x: 100, width: 46, hasNumbers: true, unit: "coin", colours, pixel: 1 };
  paintFootprint({ ...column, ...look } as unknown as Column, bar, analysis(bands as never) as never);
  return context.fillText.mock.calls.map(([text]) => text);
}

test.each([1, 1.25, 1.5, 1.75, 2])("with a screen scale of %s, all bands of a candle show their numbers", (scale) => {
  const bands = Array.from({ length: 20 }, (): [number, number] => [1, 1]);
  const numbers = paintedTexts(bands, { pixel: 1 / scale }).filter((text) => !text.startsWith("Δ"));
  expect(numbers).toHaveLength(2 * 20);
});

test.each([
  ["coin", ["0", "2k", "4k", "0", "Δ−2k"]],
  ["usd", ["0", "1k", "6k", "0", "Δ−$5k"]],
] as const)("in the unit %s, a candle's delta is what its bands add up to", (unit, texts) => {
  const bought = [2000, 0] as [number, number];
  const sold = [0, 4000] as [number, number];
  // The middle of the lower band is at a price of 0.5, that of the upper one at 1.5.
  expect(paintedTexts([bought, sold], { unit })).toEqual(texts);
});

test("settings stay within their limits", () => {
  const { setBucketsPerCandle, setImbalanceRatio, toggle } = FootprintStore.getState();
  const entry = () => FootprintStore.getState().byPanel.a;
  toggle("a");
  for (const [count, kept] of [
    [2.4, 4],
    [75, 60],
    [12.6, 13],
    ["9", 20],
  ]) {
    setBucketsPerCandle("a", count);
    expect(entry()?.bucketsPerCandle).toBe(kept);
  }
  setImbalanceRatio("a", 1.2);
  expect(entry()).toEqual({ enabled: true, bucketsPerCandle: 20, showNumbers: true, imbalanceRatio: 1.5 });
});
