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
  ["a long position gains", {}, 101, 7],
  ["a short position loses", { holdSide: "short" }, 101, 3],
  ["no newer price", {}, null, 5],
  ["the exchange's mark price is missing", { markPrice: 0 }, 101, 5],
  ["the exchange gave no result", { unrealizedPL: undefined }, 101, null],
] as const)("the result at a newer price: %s", (_, change, price, expected) => {
  expect(livePositionPnl({ ...LONG, ...change } as CryptoPosition, price)).toBe(expected);
});

test("a sum is unknown if one of its parts is unknown", () => {
  const eth = { ...LONG, symbol: "ETHUSDT" };
  expect(totalUnrealizedPnl([LONG, eth], "BTCUSDT", 101)).toBe(12);
  expect(totalUnrealizedPnl([LONG, { ...eth, unrealizedPL: undefined } as never], "BTCUSDT", 101)).toBeNull();
  expect([totalMargin([LONG, eth]), totalMargin([]), totalMargin(null)]).toEqual([20, 0, null]);
  expect(totalMargin([LONG, { ...eth, marginSize: undefined } as never])).toBe("unknown");
});

const buy = (fill: Partial<SpotFill>): SpotFill => ({ side: "buy", price: 100, baseAmount: 1, ...fill });
const sell = (fill: Partial<SpotFill>): SpotFill => buy({ side: "sell", ...fill });

test("a fee in coins reduces the bought amount, and a fee in USDT reduces the profit of a sale", () => {
  const fills = [
    buy({ quoteCost: 100, feeCost: 0.001, feeCurrency: "base" }),
    sell({ price: 120, baseAmount: 0.5, quoteCost: 60, feeCost: 0.06, feeCurrency: "quote" }),
  ];
  const { position, costBasis, realizedPnl } = computeSpotFillPosition(fills);
  expect([position, costBasis, realizedPnl].map((value) => value.toFixed(3))).toEqual(["0.499", "49.950", "9.890"]);
});

test.each([
  [
    "a fee in a third currency is left out, but its fill is counted",
    [buy({ feeCost: 1, feeCurrency: "BGB" })],
    { position: 1, costBasis: 100, unaccountedFees: 1 },
  ],
  [
    "the average price starts again after everything was sold",
    [buy({}), sell({ price: 150 }), buy({ price: 200, feeCost: 1, feeCurrency: "quote" })],
    { avgEntry: 201, realizedPnl: 50 },
  ],
  ["a sale of coins that weren't bought has no profit", [sell({})], { position: 0, realizedPnl: 0 }],
  [
    "a sale has a profit only for the coins that were bought",
    [buy({}), sell({ price: 110, baseAmount: 2 })],
    { position: 0, realizedPnl: 10 },
  ],
  [
    "a fill without an amount is ignored",
    [buy({ baseAmount: 0 }), buy({ baseAmount: -1 })],
    { position: 0, costBasis: 0 },
  ],
])("%s", (_, fills, expected) => {
  expect(computeSpotFillPosition(fills)).toMatchObject(expected);
});

test("the average price is valid only if the fills explain all coins", () => {
  const holding = computeSpotFillPosition([buy({ baseAmount: 0.05 })]);
  expect([0, 0.051, 1.05].map((held) => explains(holding, held))).toEqual([true, true, false]);
});

test("without a price, no loss is shown", () => {
  expect(spotPositionWithPrice([buy({})], 0)).toMatchObject({ marketValue: 0, unrealizedPnl: 0, unrealizedPct: 0 });
  expect(spotPositionWithPrice([buy({})], 110)).toMatchObject({
    marketValue: 110,
    unrealizedPnl: 10,
    unrealizedPct: 10,
  });
});
