import { expect, test } from "vitest";
import { type BannerEvent, countdownStatus, eventRelevance, pickBannerEvents } from "./banner-events";
import { formatReactionPercent, reactionReading, reactionSymbols } from "./market-reaction";

const MINUTE = 60_000;
const event = (title: string, minutes: number, more: Partial<BannerEvent> = {}) =>
  ({ id: title, title, time: minutes * MINUTE, impact: "high", country: "", markets: [], ...more }) as BannerEvent;
const titles = (events: BannerEvent[], now = 0, favourites: string[] = [], withLow = false) => {
  const group = pickBannerEvents(events, now, favourites, withLow);
  return group && [group.haupt, ...group.gleichzeitig].map(({ title }) => title);
};

test.each([
  [61 * 60, "upcoming"],
  [3599, "watch"],
  [899, "warning"],
  [299, "imminent"],
  [0, "imminent"],
  [-1, "active"],
  [-1800, "active"],
  [-1801, "past"],
])("%d s before an event, its status is %s", (seconds, status) => {
  expect(countdownStatus(seconds * 1000, 0)).toEqual({ secondsToEvent: seconds, status });
});

test("the next event is shown with the simultaneous events, sorted by importance", () => {
  const events = [event("later", 13), event("speech", 11.5), event("CPI m/m", 10), event("tea", 10, { impact: "low" })];
  expect(titles(events)).toEqual(["CPI m/m", "speech"]);
  expect(titles(events, 0, [], true)).toEqual(["CPI m/m", "speech", "tea"]);
  expect(titles([event("a", 1), event("b", 1, { markets: ["XAUUSD"] })], 0, ["xauusd.pro"])).toEqual(["b", "a"]);
  // An event is shown until half an hour after its time.
  expect(titles([event("old", 0), event("next", 40)], 29 * MINUTE)).toEqual(["old"]);
  expect(titles([event("old", 0), event("next", 40)], 30 * MINUTE)).toEqual(["next"]);
  // A past event is replaced earlier if an event of the same importance begins within 5 minutes.
  const morning = [event("PMI", 0), event("tea", 12, { impact: "low" }), event("ISM", 15)];
  expect([9, 11, 16].map((minute) => titles(morning, minute * MINUTE, [], true))).toEqual([["PMI"], ["ISM"], ["ISM"]]);
  expect(titles([event("whenever", 0, { time: null })])).toBeNull();
});

test("the relevance of an event depends on its impact, its name, the user's markets and its country", () => {
  const cpi = event("US CPI m/m", 0, { markets: ["XAUUSD"], country: "US" });
  expect(eventRelevance(cpi, ["XAUUSD.P"])).toBe(145);
  const four = ["EURUSD", "XAUUSD", "US30", "NAS100"];
  expect(eventRelevance(event("talk", 0, { markets: four }), four)).toBe(130);
});

test("the event's markets come before the user's markets, without duplicates and without the broker's suffixes", () => {
  const favourites = ["btcusd.pro", "XAUUSD", "US30.cash", "GER40-M", "AB"];
  expect(reactionSymbols({ markets: ["XAUUSD", "EURUSD"] }, favourites)).toEqual([
    "XAUUSD",
    "EURUSD",
    "BTCUSD",
    "US30",
    "DAX40",
  ]);
  expect(reactionSymbols({ markets: ["US500", "GER40"] }, ["SPX500", "DAX.cash"])).toEqual(["US500", "GER40"]);
  expect(reactionSymbols({ markets: [] }, ["AA1", "AA2", "AA3", "AA4", "AA5", "AA6", "AA7"])).toHaveLength(6);
});

test("a small price change counts as neutral", () => {
  expect([0.1, -0.2, 0.15, Number.NaN].map((pct) => reactionReading({ pct }))).toEqual([
    "neutral",
    "short",
    "long",
    "neutral",
  ]);
  expect([1.234, -12.34, 0].map(formatReactionPercent)).toEqual(["+1.23 %", "−12.3 %", "+0.00 %"]);
});
