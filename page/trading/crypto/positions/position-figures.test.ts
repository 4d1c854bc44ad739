import { expect, test } from "vitest";
import type { CryptoPosition, SpotFill } from "../../../state/server/crypto-types";
import { livePositionPnl, totalMargin, totalUnrealizedPnl } from "./position-figures";
import { computeSpotFillPosition, explains, spotPositionWithPrice } from "./spot-fills";

const LONG = {
  symbol: "BTCUSDT",
  holdSide: "long",
  size: 2,
  markPrice: 100,
  unrealizedPL: 5,
  marginSize: 10,
} as CryptoPosition;

test.each([
  ["a long gains", {}, 101, 7],
  ["a short loses", { holdSide: "short" }, 101, 3],
  ["no newer price", {}, null, 5],
  ["the exchange's mark is missing", { markPrice: 0 }, 101, 5],
  ["no figure to move", { unrealizedPL: undefined }, 101, null],
] as const)("the result at a newer price: %s", (_, change, price, expected) => {
  expect(livePositionPnl({ ...LONG, ...change } as CryptoPosition, price)).toBe(expected);
});

test("a sum with an unknown part is unknown, never smaller", () => {
  const eth = { ...LONG, symbol: "ETHUSDT" };
  expect(totalUnrealizedPnl([LONG, eth], "BTCUSDT", 101)).toBe(12);
  expect(totalUnrealizedPnl([LONG, { ...eth, unrealizedPL: undefined } as never], "BTCUSDT", 101)).toBeNull();
  expect([totalMargin([LONG, eth]), totalMargin([]), totalMargin(null)]).toEqual([20, 0, null]);
  expect(totalMargin([LONG, { ...eth, marginSize: undefined } as never])).toBe("unknown");
});

const buy = (fill: Partial<SpotFill>): SpotFill => ({ side: "buy", price: 100, baseAmount: 1, ...fill });
const sell = (fill: Partial<SpotFill>): SpotFill => buy({ side: "sell", ...fill });

test("a fee in the coin makes a purchase smaller, and one in USDT a sale", () => {
  const fills = [
    buy({ quoteCost: 100, feeCost: 0.001, feeCurrency: "base" }),
    sell({ price: 120, baseAmount: 0.5, quoteCost: 60, feeCost: 0.06, feeCurrency: "quote" }),
  ];
  const { position, costBasis, realizedPnl } = computeSpotFillPosition(fills);
  expect([position, costBasis, realizedPnl].map((value) => value.toFixed(3))).toEqual(["0.499", "49.950", "9.890"]);
});

test.each([
  [
    "a fee in a third currency is left out, and counted",
    [buy({ feeCost: 1, feeCurrency: "BGB" })],
    { position: 1, costBasis: 100, unaccountedFees: 1 },
  ],
  [
    "after everything was sold the average begins anew",
    [buy({}), sell({ price: 150 }), buy({ price: 200, feeCost: 1, feeCurrency: "quote" })],
    { avgEntry: 201, realizedPnl: 50 },
  ],
  ["coins that were never bought realise nothing", [sell({})], { position: 0, realizedPnl: 0 }],
  ["only what was bought is matched", [buy({}), sell({ price: 110, baseAmount: 2 })], { position: 0, realizedPnl: 10 }],
  ["no amount is no fill", [buy({ baseAmount: 0 }), buy({ baseAmount: -1 })], { position: 0, costBasis: 0 }],
])("%s", (_, fills, expected) => {
  expect(computeSpotFillPosition(fills)).toMatchObject(expected);
});

test("an average is that of all coins only where the fills tell of all", () => {
  const holding = computeSpotFillPosition([buy({ baseAmount: 0.05 })]);
  expect([0, 0.051, 1.05].map((held) => explains(holding, held))).toEqual([true, true, false]);
});

test("without a price nothing is lost", () => {
  expect(spotPositionWithPrice([buy({})], 0)).toMatchObject({ marketValue: 0, unrealizedPnl: 0, unrealizedPct: 0 });
  expect(spotPositionWithPrice([buy({})], 110)).toMatchObject({
    marketValue: 110,
    unrealizedPnl: 10,
    unrealizedPct: 10,
  });
});
