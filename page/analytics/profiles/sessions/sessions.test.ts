// @vitest-environment node
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { startWorld, type World } from "../../../../standins/world";
import { pageGlobals } from "../../../../standins/world-client";
import { computeSessionProfiles } from "../../../indicators/profiles/session-profiles";
import { fetchFuturesCandlesPaged } from "./futures-candles";
import { niceGridStep, snapToStep, spanOf, zoomAround } from "./price-axis";
import { isoWeekNumber } from "./session-texts";
import { loadCandles } from "./use-futures-candles";
import { wantedProfiles } from "./wanted-profiles";

let world: World;
beforeAll(async () => {
  world = await startWorld({ seed: 5 });
  for (const [name, value] of Object.entries(pageGlobals(world))) vi.stubGlobal(name, value);
});
afterAll(() => world.stop());

test("candles are loaded page by page, and the profiles contain all their volume", async () => {
  const candles = await fetchFuturesCandlesPaged("BTC", "M5", 5);
  expect(candles.length).toBe(5 * 288);
  expect(candles.at(-1)?.time).toBeGreaterThan(Date.now() / 1000 - 300 - 60);
  expect(candles.every(({ time }, at) => at === 0 || time - (candles[at - 1]?.time ?? 0) === 300)).toBe(true);
  const volume = candles.reduce((sum, { volume = 0 }) => sum + volume, 0);
  const { profile } = computeSessionProfiles(candles, "tag");
  expect(profile.reduce((sum, { gesamt }) => sum + gesamt, 0)).toBeCloseTo(volume, 4);
  for (const { stufen, gesamt } of profile)
    expect(stufen.reduce((sum, { volumen }) => sum + volumen, 0)).toBeCloseTo(gesamt, 4);
});

test.each([
  ["woche", 5, "M15", 2, 7 * 96],
  ["woche", 14, "M15", 3, 7 * 96],
  ["tag", 3, "M5", 3, 288],
] as const)("past profiles in mode %s (%d days) are complete", async (mode, days, timeframe, count, candlesOfEach) => {
  const wanted = wantedProfiles({ mode, days });
  const { profile } = computeSessionProfiles(await fetchFuturesCandlesPaged("BTC", timeframe, wanted.days), mode);
  const shown = profile.slice(-wanted.count).map(({ kerzen }) => kerzen);
  expect(shown.slice(0, -1)).toEqual(Array(count - 1).fill(candlesOfEach));
});

test("the exchange's error message is passed on", () =>
  expect(fetchFuturesCandlesPaged("NOPE", "M5", 5)).rejects.toThrow("Parameter NOPEUSDT does not exist"));

test("if the exchange trades only single coins, a symbol for 1000 coins still gets the price of 1000", async () => {
  const day = async (coin: string) => (await loadCandles(coin, "H4", 2)).at(-3);
  const [plain, byTheThousand] = await Promise.all([day("SHIB"), day("1000SHIB")]);
  expect(byTheThousand?.close).toBeCloseTo((plain?.close ?? 0) * 1000);
  expect(byTheThousand?.volume).toBeCloseTo((plain?.volume ?? 0) / 1000);
});

test("zooming keeps the price under the pointer, and stops at the smallest range", () => {
  expect(zoomAround({ lo: 100, hi: 200 }, 150, 1 / 1.2, 1)).toEqual({ lo: 150 - 50 / 1.2, hi: 150 + 50 / 1.2 });
  expect(zoomAround({ lo: 100, hi: 109 }, 100, 1 / 1.2, 1)).toBeNull();
  expect(spanOf([{ tief: 5, hoch: 5 }])).toEqual({ lo: 4, hi: 6 });
});

test("grid lines are at round prices, and far enough apart for their labels", () => {
  expect([8, 12.8, 30, 64].map((span) => niceGridStep(span, 400))).toEqual([1, 2, 5, 10]);
  for (let span = 10; span < 100; span++) expect((80 * niceGridStep(span, 80)) / span).toBeGreaterThan(13);
  expect(snapToStep(0.1512, 0.05)).toBe(0.15);
});

test.each([
  ["2026-01-01", 1],
  ["2027-01-01", 53],
  ["2024-12-30", 1],
  ["2026-09-16", 38],
])("%s is in week %d", (day, week) => expect(isoWeekNumber(Date.parse(day) / 1000)).toBe(week));
