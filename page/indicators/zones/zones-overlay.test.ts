import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { LiquidityZoneTracker } from "../../feeds/zones/zone-tracker";
import { t } from "../../texts";
import { ZONES_DEFAULTS } from "../overlays/zones-store";
import { currentZones, type ShownZone, type ZoneSources } from "./current-zones";
import { useWallMessages, wallText } from "./use-wall-messages";
import { standText, trendText, zoneLabels } from "./zone-label";
import { followMinutes, keepLiquidations } from "./zone-sources";

const NOW = 1e12;
const MID = 100_000;
const book = (usd: number) => ({ bids: new Map([[99_900, usd / 99_900]]), asks: new Map([[100_100, usd / 100_100]]) });
const spotBook = (usd: number, ts = NOW) => ({ ...book(usd), ts, mid: MID });
const sources = (change: Partial<ZoneSources> = {}): ZoneSources => ({
  spot: null,
  futures: null,
  minutes: [],
  liquidations: new Map(),
  ...change,
});
const zonesOf = (change: Partial<ZoneSources>, tracker = new LiquidityZoneTracker(), at = 0) =>
  currentZones(sources(change), ZONES_DEFAULTS, tracker, NOW, at);
const futures = (ts: number) => ({ maps: book(2e6), ts, mid: MID, maxAgeMs: 15_000 });

test("the spot and futures books are added up, but an outdated book is ignored", () => {
  const spot = spotBook(1e6);
  const usd = (change: Partial<ZoneSources>) => zonesOf(change).shown.map(({ notionalUsd }) => Math.round(notionalUsd));
  expect(usd({ spot, futures: futures(NOW) })).toEqual([3e6, 3e6]);
  expect(usd({ spot, futures: futures(NOW - 15_001) })).toEqual([1e6, 1e6]);
  expect(usd({ spot: spotBook(1e6, NOW - 15_001), futures: futures(NOW) })).toEqual([2e6, 2e6]);
  expect(zonesOf({ spot, futures: futures(NOW - 15_001) }).books).toEqual(["Spot"]);
  expect(zonesOf({ futures: futures(NOW - 15_001) })).toMatchObject({ shown: [], isWaiting: true });
});

test("a coin without an order book has zones from its liquidations", () => {
  const liquidations = new Map([["a", { ts: NOW, price: 150, side: "long" as const, notionalUsdt: 5 }]]);
  const { shown, isWaiting } = zonesOf({ liquidations });
  expect([shown.map(({ side, isStrong }) => [side, isStrong]), isWaiting]).toEqual([[["liq_long", true]], false]);
});

test("a liquidation that arrives live and from the server counts once, and for at most six hours", () => {
  const now = Date.now();
  const at = (ts: number, notionalUsdt: number) => ({ ts, price: 60_000, side: "long" as const, notionalUsdt });
  const kept = sources();
  keepLiquidations(kept, [at(now - 6 * 3_600_000 - 1, 5), at(now, 1800), at(now, 1800.0000001), at(now, 900)]);
  expect([...kept.liquidations.values()].map(({ notionalUsdt }) => Math.round(notionalUsdt ?? 0))).toEqual([1800, 900]);
});

test("after the first request, only new minutes are requested", async () => {
  vi.useFakeTimers({ now: NOW });
  const asked: [symbol: string | null, minutes: number][] = [];
  const fetch = async ({ url }: { url: string }) => {
    const query = new URL(url).searchParams;
    const [from, to] = [Number(query.get("from")), Number(query.get("to"))];
    const first = Math.ceil(from / 60_000) * 60_000;
    const times = Array.from({ length: Math.floor((to - first) / 60_000) + 1 }, (_, index) => first + index * 60_000);
    asked.push([query.get("symbol"), times.length]);
    const frames = times.map((ts) => ({ ts, b: [[99_900, 1]], a: [] }));
    // The newest minute doesn't contain all exchanges yet.
    const quellenJeTs = times.map((ts) => ({ ts, quellen: to - ts < 60_000 ? ["a"] : ["a", "b"] }));
    // Frames that can't be read must not spoil this answer or the next ones.
    const odd = [null, { ts: first, b: null, a: [null] }];
    const data = { ok: true, frames: [...odd, ...frames], quellenJeTs: [null, ...quellenJeTs] };
    return { status: 200, ok: true, data };
  };
  vi.stubGlobal("terminal", { api: { fetch } });
  const kept = sources();
  const end = followMinutes("BTCUSD", kept, "futures");
  await vi.advanceTimersByTimeAsync(125_000);
  const minutes = kept.minutes.map(({ ts }) => ts);
  end();
  expect(asked).toEqual([
    ["BTCUSD", 31],
    ["BTCUSD", 3],
    ["BTCUSD", 3],
  ]);
  const [first = 0] = minutes;
  expect(minutes).toEqual(Array.from({ length: 30 }, (_, index) => first + index * 60_000));
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the age of a wall in both books is right, even if the newest minute lacks an exchange", async () => {
  const now = Math.floor(NOW / 60_000) * 60_000 + 30_000;
  vi.useFakeTimers({ now });
  const fetch = async ({ url }: { url: string }) => {
    const isFutures = new URL(url).searchParams.has("source");
    const times = Array.from({ length: 10 }, (_, at) => now - 30_000 - (9 - at) * 60_000);
    // One exchange was missing for a minute, and isn't in the newest minute yet.
    const quellenJeTs = times.map((ts, at) => ({ ts, quellen: at === 5 || at === 9 ? ["a"] : ["a", "b"] }));
    // In the first two minutes, both books had only a few coins at this price. The server may send numbers as strings.
    const coins = (at: number) => (at < 2 ? "2" : isFutures ? "30" : "10");
    const frames = times.map((ts, at) => ({ ts, b: [["99900", coins(at)]], a: [] }));
    return { status: 200, ok: true, data: { ok: true, frames, ...(isFutures && { quellenJeTs }) } };
  };
  vi.stubGlobal("terminal", { api: { fetch } });
  const kept = sources({ spot: { ...book(99_900 * 40), ts: now, mid: MID } });
  const end = followMinutes("BTCUSD", kept, "beide");
  await vi.advanceTimersByTimeAsync(0);
  const { shown } = currentZones(kept, ZONES_DEFAULTS, new LiquidityZoneTracker(), now, 0);
  expect(shown.find(({ side }) => side === "bid")?.standMinutes).toBe(6);
  end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("if the futures book appears or disappears, no wall is reported as pulled", () => {
  const tracker = new LiquidityZoneTracker();
  const spot = spotBook(1e6);
  zonesOf({ spot, futures: futures(NOW) }, tracker, 0);
  expect(zonesOf({ spot }, tracker, 120_000).walls).toEqual([]);
  expect(zonesOf({ spot: spotBook(1e5) }, tracker, 240_000).walls.map(({ end }) => end)).toEqual(["pulled", "pulled"]);
});

const zone: ShownZone = {
  kind: "book",
  side: "bid",
  priceLow: 99_900,
  priceHigh: 100_000,
  price: 99_960,
  peakPrice: 99_975,
  buckets: 2,
  notionalUsd: 5.6e6,
  isStrong: true,
  trend: 0.4,
  standMinutes: 3,
};

test("a zone's label has shorter versions for narrow charts, without the less important parts", () => {
  const range = `99900-100000`;
  expect(zoneLabels(zone, true, t)).toEqual([
    `$5.6M · Kauf · 99950 (${range}) ▲40 % · 3 Min`,
    `$5.6M · Kauf · 99950 (${range}) ▲40 %`,
    "$5.6M · Kauf ▲40 %",
    "$5.6M · Kauf",
    "$5.6M",
  ]);
  expect(zoneLabels(zone, false, t)[1]).toBe(`$5.6M · Kauf · ${range} ▲40 %`);
  expect([0.04, -0.25, 12, null].map(trendText)).toEqual(["", " ▼25 %", " ▲999 %", ""]);
  expect([null, 1, 29, 45].map((minutes) => standText(minutes, t))).toEqual(["", " · neu", " · 29 Min", " · 30+ Min"]);
});

test("the message about a wall disappears when the chart shows another market", () => {
  const wall = { end: "pulled", side: "ask", price: 100_500, usdBefore: 5e6, usdNow: 2e6 } as const;
  const { result, rerender } = renderHook(useWallMessages, { initialProps: "BTCUSD" });
  act(() => result.current[1]([wall]));
  rerender("BTCUSD");
  expect(result.current[0]).toHaveLength(1);
  rerender("ETHUSD");
  expect(result.current[0]).toEqual([]);
});

test("the message about a wall says how much of the wall is left", () => {
  const wall = { end: "pulled", side: "ask", price: 100_500, usdBefore: 5e6, usdNow: 2e6 } as const;
  expect(wallText(wall, t)).toBe(`Verkaufswand 100500 weggezogen: $5M → $2M (Kurs war nicht dran)`);
});
