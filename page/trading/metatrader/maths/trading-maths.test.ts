import { expect, test } from "vitest";
import { floorToVolumeStep, roundLots } from "../../../state/accounts/symbols/symbol-maths";
import { computeRiskLot, type RiskLotInputs } from "./risk-lot";
import { demoPrice, demoSpread } from "./sample-bars";
import {
  type LevelBasis,
  levelDistance,
  moneyAtLevel,
  parseRiskReward,
  resolveTpPrice,
  type SlTpInputMode,
  slPriceFromMode,
} from "./sl-tp-maths";
import { suggestSl } from "./stop-behind-swing";

test("rounds calculated lots down to whole steps, and typed lots to the nearest step", () => {
  const cases = [
    [0.3, 0.1, 0.3],
    [1.239, 0.01, 1.23],
    [0.29, 0.01, 0.29],
    [7, 0, 7],
    [0.0000035, 1e-6, 0.000003],
    [2.9, 1, 2],
  ] as const;
  for (const [value, step, cut] of cases) expect(floorToVolumeStep(value, step)).toBe(cut);
  expect([0.004, 0.126, 0, -1, Number.NaN].map((lots) => roundLots(lots))).toEqual([0.01, 0.13, 0, 0, 0]);
  expect([0.004, 0.0126, 0.0001].map((lots) => roundLots(lots, 0.001))).toEqual([0.004, 0.013, 0.001]);
});

const GOLD: RiskLotInputs = {
  longSl: 1990,
  shortSl: 2010,
  entryAsk: 2000,
  entryBid: 2000,
  perLot: 1000,
  rr: 2,
  riskAmount: 100,
  vmin: 0.01,
  vstep: 0.01,
  vmax: 0,
  marginPerLotLong: null,
  marginPerLotShort: null,
  freeMargin: null,
  manualLot: null,
};

test("calculates the lot that loses the wanted amount at the stop-loss", () => {
  expect(computeRiskLot("long", GOLD)).toEqual({
    hasSl: true,
    slPrice: 1990,
    desiredRisk: 100,
    actualRisk: 100,
    reward: 200,
    tpPrice: 2020,
    lot: 0.01,
    adjust: "none",
    blocked: false,
  });
  expect(computeRiskLot("short", GOLD)).toMatchObject({ slPrice: 2010, tpPrice: 1980, lot: 0.01 });
});

test.each([
  ["raised to the smallest lot", { riskAmount: 50 }, { adjust: "minLot", lot: 0.01, actualRisk: 100, desiredRisk: 50 }],
  ["cut to the largest lot", { riskAmount: 9000, vmax: 0.5 }, { adjust: "maxLot", lot: 0.5, actualRisk: 5000 }],
  [
    "cut to the free margin",
    { riskAmount: 20_000, marginPerLotLong: 1000, freeMargin: 1500 },
    { adjust: "margin", lot: 1.5 },
  ],
  [
    "the margin of the other side doesn't count",
    { riskAmount: 10_000, marginPerLotShort: 1000, freeMargin: 500 },
    { adjust: "none", lot: 1 },
  ],
  [
    "less margin than the smallest lot needs",
    { riskAmount: 10_000, vmin: 1, vstep: 1, marginPerLotLong: 1000, freeMargin: 500 },
    { adjust: "marginInsufficient", lot: null, blocked: true },
  ],
  ["a stop at the entry", { longSl: 2000 }, { adjust: "slWrongSide", blocked: true }],
  ["no price", { entryAsk: Number.NaN }, { adjust: "slAtMarket", blocked: true }],
  ["no risk", { riskAmount: null }, { adjust: "noRisk", blocked: true }],
  ["no stop and no lot", { longSl: null }, { adjust: "noSl", lot: null, blocked: true }],
  ["no stop, typed lots", { longSl: null, manualLot: 0.12 }, { adjust: "noSl", lot: 0.12, blocked: false }],
] as const)("risk lot: %s", (_, change, expected) => {
  expect(computeRiskLot("long", { ...GOLD, ...change })).toMatchObject(expected);
});

const TYPED: LevelBasis = {
  direction: "long",
  entry: 2000,
  fill: 2000.1,
  terms: { digits: 2, pip: 0.01 },
  volume: 0.1,
  moveValue: { perLot: 100, from: "broker" },
};

test.each<[string, SlTpInputMode, string, Partial<LevelBasis>, number | null]>([
  ["a price", "price", "1990.5", {}, 1990.5],
  ["pips", "pips", "100", {}, 1999],
  ["points", "points", "100", {}, 1999],
  ["percent", "percent", "1", {}, 1980],
  ["pips of a sale", "pips", "100", { direction: "short" }, 2001],
  ["money, counted from the price at which the order opens", "currency", "100", {}, 1990.1],
  ["money, without a lot", "currency", "100", { volume: null }, null],
  ["money, if the value of a price move is unknown", "currency", "100", { moveValue: null }, null],
  ["an empty text", "pips", "", {}, null],
  ["the whole price", "percent", "100", {}, null],
  ["pips without an entry", "pips", "5", { entry: 0 }, null],
  ["a price with a thousands separator, at 113,341", "price", "112.208", { entry: 113_341 }, null],
  ["a price without its decimal point, at 1.15", "price", "115340", { entry: 1.15 }, null],
  ["a whole number, at 44,200.5", "price", "44210", { entry: 44_200.5 }, 44_210],
  ["a price with three decimals, near the market price", "price", "112.208", { entry: 113.3 }, 112.208],
])("reads a stop-loss typed as %s", (_, mode, value, basis, price) => {
  expect(slPriceFromMode(mode, value, { ...TYPED, ...basis })).toBe(price);
});

test("reads a take-profit as a multiple of the risk", () => {
  const tp = (value: string, slPrice: number | null) => resolveTpPrice("rr", value, TYPED, slPrice);
  expect([tp("2:1", 1990), tp("2", null), tp("x", 1990), tp("2", 2000)]).toEqual([2020, null, null, null]);
  expect(["2", " 2:1 ", "1:2", "1,5", "0:1", "a:b", ""].map(parseRiskReward)).toEqual([
    2,
    2,
    0.5,
    1.5,
    null,
    null,
    null,
  ]);
});

test("calculates the distance of a level, and suggests a stop behind the last swing", () => {
  expect(levelDistance(2000, 1990, TYPED.terms)).toEqual({ pips: 1000, points: 1000 });
  expect(levelDistance(2000, null, TYPED.terms)).toBeNull();
  expect(moneyAtLevel(2000, 1990, 0.1, TYPED.moveValue)).toBe(100);
  const swings = { swingHigh: 2010, swingLow: 1995, refPrice: 2000, source: "swing" } as const;
  expect(suggestSl("long", swings, 2000, 0.01)).toEqual({ price: 1994.95, art: "support" });
  expect(suggestSl("short", swings, 2000, 0.01)).toEqual({ price: 2010.05, art: "resistance" });
  expect(suggestSl("long", swings, 1990, 0.01)).toBeNull();
});

test("shows the same demo prices at every start", () => {
  expect(["XAUUSD", "EURUSD", "BTCUSD"].map((symbol) => [demoPrice(symbol), demoSpread(symbol)])).toEqual([
    [2681.7, 0.3],
    [1.05605, 0.00008],
    [96_183.95, 12],
  ]);
});
