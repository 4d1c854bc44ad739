import { expect, test } from "vitest";
import { t } from "../../texts";
import { type CoinWeather, readMarketWeather } from "./coin-weather";
import { patternTexts } from "./use-market-weather";
import {
  fundingReading,
  liquidationReading,
  mvrvReading,
  openInterestReading,
  type WeatherReading,
  weatherFromReadings,
} from "./weather-readings";
import { weatherRows } from "./weather-rows";

const brief = (reading: WeatherReading) => reading && reading.lesart + (reading.stark ? "!" : "");

test.each([
  [fundingReading(0.012), "neutral"],
  [fundingReading(0.08), "baerisch"],
  [fundingReading(-0.15), "bullisch!"],
  [fundingReading(null), null],
  [openInterestReading(5, 1), "bullisch"],
  [openInterestReading(10, -1), "baerisch!"],
  [openInterestReading(-5, -3), "neutral"],
  [openInterestReading(9, null), null],
  [liquidationReading(400_000, 50_000), "neutral"],
  [liquidationReading(900_000, 400_000), "baerisch"],
  [liquidationReading(1e5, 9e5), "bullisch!"],
  [mvrvReading(1), "neutral"],
  [mvrvReading(0.8), "bullisch!"],
  [mvrvReading(3.2), "baerisch"],
])("reading %#: %j is %s", (reading, expected) => {
  expect(brief(reading)).toBe(expected);
});

test("the weather combines all readings, and strong ones count twice", () => {
  const of = (...figures: (number | null)[]) => weatherFromReadings(figures.map(fundingReading));
  expect([of(null, null), of(-0.1, -0.06), of(-0.1, 0.06), of(-0.1, 0.1), of(0.06), of(0.1, null, 0.06)]).toEqual([
    null,
    "sonne",
    "sonneWolke",
    "wolke",
    "regen",
    "gewitter",
  ]);
});

const coin = {
  coin: "BTC",
  kurs24hPct: 1,
  funding: { satz: 0.00012, ampel: "gelb" },
  openInterest: { usd: 1.234e9, aenderung24hPct: -2.5 },
  liquidationen24h: { longUsd: 400_000, shortUsd: 50_000 },
  halterGewinn: { verfuegbar: true, mvrv: 1, ampel: "gruen" },
};
const rowsOf = (change: object = {}) => {
  const [read] = readMarketWeather({ stand: "", coins: [{ ...coin, ...change }] }).coins;
  return weatherRows(read as CoinWeather, t).map(({ value, sentence }) => [value, sentence]);
};

test("each figure has its explanation, and a missing figure is called missing", () => {
  expect(rowsOf()).toEqual([
    ["+0.012 %", "mw.fundingLongsErhoeht"],
    ["$1.23B · −2.5 %", "mw.oiFaellt"],
    ["L $400k / S $50k", "mw.liqLongsGeraeumt"],
    ["1.00", "mw.mvrvAmEinstand"],
  ]);
  const none = { funding: null, openInterest: {}, liquidationen24h: "?", halterGewinn: { verfuegbar: false, mvrv: 2 } };
  expect(rowsOf(none)).toEqual([
    ["—", "mw.fundingKeineDaten"],
    ["— · —", "mw.oiKeineDaten"],
    ["L — / S —", "mw.fundingKeineDaten"],
    ["—", "mw.mvrvNichtVerfuegbar"],
  ]);
  expect(() => readMarketWeather({ coins: [] })).toThrow();
});

test("the first two texts about hourly patterns are used, without duplicates", () => {
  const entry = (tf: string, ...texteKontext: unknown[]) => ({ tf, daten: { texteKontext } });
  const eintraege = [entry("M5", "no"), entry("H1", "a", " ", 7), entry("H4", "a", "b", "c"), { tf: "H1" }];
  expect(patternTexts({ eintraege })).toEqual(["a", "b"]);
  expect(patternTexts(null)).toEqual([]);
});
