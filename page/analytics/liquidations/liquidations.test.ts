import { expect, test } from "vitest";
import type { LiquidationEvent } from "../../feeds/liquidations/liquidation-stream";
import { t } from "../../texts";
import { HOUR_MS, LiquidationBuffer } from "./liquidation-buffer";
import { liquidationHistogram } from "./liquidation-histogram";
import { liquidationInsights, summarizeRecentLiquidations } from "./liquidation-insights";
import { ownLiquidations, wholeSince } from "./use-liquidations";
import { liquidationZonesPath, readLiquidationZones } from "./zones/zones-data";
import { zonesWords } from "./zones/zones-texts";
import { moveTime, WHOLE_VIEW, zonesView, zoomPrice, zoomTime } from "./zones/zones-view";

const NOW = 1e12;
const event = (change: Partial<LiquidationEvent> = {}): LiquidationEvent => ({
  instId: "BTC-USDT-SWAP",
  instFamily: "BTC-USDT",
  side: "long",
  price: 100,
  contracts: 1,
  qty: 1,
  notionalUsdt: 100,
  ts: NOW,
  ...change,
});

test("the buffer keeps six hours and 2000 events, and returns null if nothing has changed", () => {
  const buffer = new LiquidationBuffer();
  expect(buffer.read(NOW)).toEqual([]);
  expect(buffer.read(NOW)).toBeNull();
  for (let index = 0; index < 2100; index++) buffer.add(event({ price: index }));
  expect(buffer.read(NOW)?.map(({ price }) => price)).toEqual(Array.from({ length: 2000 }, (_, index) => index + 100));
  // The sums of the last hour still change, although no event arrives.
  expect(buffer.read(NOW + HOUR_MS + 1000)).toHaveLength(2000);
  expect(buffer.read(NOW + HOUR_MS + 2000)).toBeNull();
  expect(buffer.read(NOW + 6 * HOUR_MS + 1)).toEqual([]);
});

test("without a source, the liquidations are unknown, not empty", () => {
  const recorded = { points: [event({ ts: NOW - 5 }), event()], answeredAt: NOW, isCurrent: true };
  const old = { ...recorded, isCurrent: false };
  const none = { points: null, answeredAt: 0, isCurrent: false };
  const count = (...[market, from, isLive]: [LiquidationEvent[], typeof recorded | typeof none, boolean]) =>
    ownLiquidations("BTCUSD", market, from, isLive, NOW)?.length;
  expect(count([], none, true)).toBeUndefined();
  expect(count([event()], none, true)).toBe(1);
  expect(count([event()], old, true)).toBe(2);
  expect(count([event()], old, false)).toBeUndefined();
  expect(count([], recorded, false)).toBe(2);
});

test.each([
  ["no recorded liquidations have arrived yet", { points: null, answeredAt: 0, isCurrent: false }, NOW - 5000, false],
  [
    "no records, but the live connection has been open for an hour",
    { points: null, answeredAt: 0, isCurrent: false },
    NOW - HOUR_MS,
    true,
  ],
  [
    "the server sends its records every minute",
    { points: [], answeredAt: NOW, isCurrent: true },
    Number.POSITIVE_INFINITY,
    true,
  ],
  [
    "the records arrived once, and the live connection has been open since then",
    { points: [], answeredAt: NOW - 9, isCurrent: false },
    NOW - 10,
    true,
  ],
  [
    "the records arrived before an interruption of the live connection",
    { points: [], answeredAt: NOW - 9, isCurrent: false },
    NOW - 8,
    false,
  ],
])("the last hour is only shown if it is known completely: %s", (_, recorded, openedAt, isKnown) => {
  expect(wholeSince(recorded, openedAt) <= NOW - HOUR_MS).toBe(isKnown);
});

test.each([
  [70, 30, "neutral"],
  [71, 29, "sellers"],
  [29, 71, "buyers"],
  [0, 0, "info"],
])("an hour with %d long and %d short has the tone %s", (longs, shorts, tone) => {
  const events = [
    event({ notionalUsdt: longs }),
    event({ notionalUsdt: shorts, side: "short" }),
    event({ notionalUsdt: null }),
    event({ notionalUsdt: 1e6, ts: NOW - HOUR_MS - 1 }),
  ];
  expect(liquidationInsights(summarizeRecentLiquidations(events, NOW), t).map((insight) => insight.tone)).toEqual([
    tone,
  ]);
});

test("the insights mention the largest liquidation of the last minutes", () => {
  const ago = (ts: number, notionalUsdt: number) => event({ ts: NOW - ts, notionalUsdt });
  const summary = summarizeRecentLiquidations([ago(240_000, 150_000), ago(0, 99_999), ago(300_001, 1e9)], NOW);
  expect(liquidationInsights(summary, t)[1]?.text).toMatch(/~4 Min.*Long-Liquidation über ~150k USDT/);
});

test("the histogram has forty price buckets, which contain the sums of all events", () => {
  const events = [
    event({ price: 100 }),
    event({ price: 140, side: "short" }),
    event({ price: 139.5 }),
    event({ notionalUsdt: null, price: 1 }),
  ];
  const histogram = liquidationHistogram(events);
  expect(histogram?.buckets).toHaveLength(40);
  expect(histogram?.buckets.at(0)).toEqual({ priceMid: 100.5, long: 100, short: 0, total: 100 });
  expect(histogram?.buckets.at(-1)).toEqual({ priceMid: 139.5, long: 100, short: 100, total: 200 });
  expect(liquidationHistogram([event(), event()])?.buckets).toHaveLength(1);
  expect(liquidationHistogram([event({ notionalUsdt: null })])).toBeNull();
});

const candle = (t: number) => ({ t, o: 100, h: 101, l: 99, c: 100 });
const daten = {
  symbol: "BTC",
  kurs: 100,
  stufe: 1,
  oiUsd: { gesamt: 5 },
  kerzen: Array.from({ length: 72 }, (_, index) => candle(index)),
  zellen: [{ t: 0, p: 90, usd: 5 }, { t: 0, p: "90" }, null],
  aktiv: null,
  cluster: { ueber: [{ p: 110, usd: 5 }] },
};

test("an unreadable cell is left out, but an answer without a price step is rejected", () => {
  const read = readLiquidationZones({ ok: true, daten });
  expect([read.zellen, read.aktiv, read.cluster]).toEqual([
    [daten.zellen[0]],
    [],
    { ueber: [{ p: 110, usd: 5 }], unter: [] },
  ]);
  for (const answer of [null, { ok: false, daten }, { ok: true, daten: { ...daten, stufe: 0 } }])
    expect(() => readLiquidationZones(answer)).toThrow();
  expect(liquidationZonesPath("BTC", 72, true)).toMatch(/\?symbol=BTC&stunden=48&fein=1$/);
  expect(liquidationZonesPath("BTC", 72, false)).toMatch(/\?symbol=BTC&stunden=72$/);
});

test("zooming and moving stay within the available candles", () => {
  const data = readLiquidationZones({ ok: true, daten });
  const whole = zonesView(data, WHOLE_VIEW);
  expect(whole).toEqual({ from: 0, to: 72, lo: 78, hi: 122 });
  expect(zoomTime(whole, 72, 0.5, 0.5)).toEqual({ from: 18, to: 54 });
  expect(zoomTime(whole, 72, 1, 0.01)).toEqual({ from: 60, to: 72 });
  expect(zoomTime({ ...whole, from: 18, to: 54 }, 72, 0, 9)).toBeNull();
  expect(moveTime({ ...whole, from: 18, to: 54 }, 72, 99)).toEqual({ from: 36, to: 72 });
  expect(zoomPrice(whole, 100, 0.5, 1)).toEqual({ lo: 89, hi: 111 });
  expect(zoomPrice(whole, 100, 0.1, 1)).toBeNull();
  // The data now have fewer candles than the chosen period.
  expect(
    zonesView({ ...data, kerzen: data.kerzen.slice(0, 24) }, { time: { from: 36, to: 72 }, price: null }),
  ).toMatchObject({ from: 0, to: 24 });
  expect(zonesView({ ...data, nahbereich: { lo: 96, hi: 104 } }, WHOLE_VIEW)).toMatchObject({ lo: 96, hi: 104 });
});

test("prices have the number of decimals of their market", () => {
  expect(zonesWords("de", "XAUUSD").price(2630.239)).toBe("2630.24");
  expect(zonesWords("fr", "PEPEUSD").price(0.000033362)).toBe("0.000033362");
});
