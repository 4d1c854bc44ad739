import { expect, test } from "vitest";
import { moveValueOfDeals, withShownMoves } from "./move-values";
import { normalizeBridgePosition } from "./mt-position";

const held = (given: object) =>
  normalizeBridgePosition(
    { symbol: "DAX40", type: "buy", volume: 0.5, openPrice: 20_000, currentPrice: 20_040, ...given },
    "a",
    null,
  );

test.each([
  ["a position in profit", [{ profit: 500 }], 25],
  ["a short position at a loss", [{ type: "sell", profit: -500 }], 25],
  ["the larger of two profits, because it is more accurate", [{ profit: 500 }, { volume: 0.01, profit: 10.2 }], 25],
  ["unknown, because the position is in another symbol", [{ symbol: "US30", profit: 500 }], undefined],
  ["unknown, because the price has hardly moved", [{ currentPrice: 20_002, profit: 26 }], undefined],
  ["unknown, because the profit is below 1", [{ volume: 0.001, profit: 0.99 }], undefined],
  ["unknown, because a small whole profit may be in yen", [{ volume: 0.001, profit: 20 }], undefined],
  ["unknown, because the price has risen but the profit is negative", [{ profit: -500 }], undefined],
])("what a move of the DAX is worth, by open positions: %s", (_, rows, value) => {
  expect(withShownMoves(new Map(), rows.map(held)).get("DAX40")).toBe(value);
});

test("the value stays known after the position was closed", () => {
  const shown = withShownMoves(new Map(), [held({ profit: 500 })]);
  expect(withShownMoves(shown, [held({ symbol: "US30", profit: 500 })]).get("DAX40")).toBe(25);
});

type Deal = readonly [
  what: "buy" | "sell" | "close buy" | "close sell" | "turn",
  price: number,
  profit?: number,
  lots?: number,
];

test.each<[string, readonly Deal[], number, number | null]>([
  [
    "a single trade",
    [
      ["buy", 20_000],
      ["close buy", 20_040, 500],
    ],
    0,
    25,
  ],
  [
    "a short trade",
    [
      ["sell", 20_000],
      ["close sell", 20_040, -500],
    ],
    0,
    25,
  ],
  [
    "the last of two trades",
    [
      ["buy", 20_000],
      ["close buy", 20_040, 510],
      ["buy", 20_000],
      ["close buy", 20_040, 500],
    ],
    0,
    25,
  ],
  [
    "a trade before a position that is still open",
    [
      ["buy", 20_000],
      ["close buy", 20_040, 500],
      ["buy", 20_050],
    ],
    0.5,
    25,
  ],
  // The deal may have closed the older position, or both at their average price.
  [
    "unknown, because an older position is open",
    [
      ["buy", 20_000],
      ["close buy", 20_040, 900],
    ],
    0.5,
    null,
  ],
  ["unknown, because the opening deal isn't in the list", [["close buy", 20_040, 500]], 0, null],
  [
    "a trade that was closed in parts",
    [
      ["buy", 20_000],
      ["close buy", 20_040, 200, 0.2],
      ["close buy", 20_050, 375, 0.3],
    ],
    0,
    25,
  ],
  [
    "unknown, because a deal is missing",
    [
      ["buy", 20_000],
      ["buy", 20_000],
      ["close buy", 20_040, 500],
    ],
    0,
    null,
  ],
  [
    "unknown, because the position was reversed",
    [
      ["buy", 20_000],
      ["turn", 20_040, 500, 1],
      ["close sell", 20_000, 500],
    ],
    0,
    null,
  ],
])("what a move of the DAX is worth, by closed deals: %s", (_, deals, lots, value) => {
  const listed = deals.map(([what, price, profit = 0, volume = 0.5], at) => ({
    ticket: 100 + at,
    time: 1000 + Math.floor(at / 2),
    symbol: "DAX40",
    type: what === "buy" || what === "close sell" ? 0 : 1,
    entry: what === "turn" ? 2 : what.startsWith("close") ? 1 : 0,
    volume,
    price,
    profit,
  }));
  const rows = lots > 0 ? [held({ volume: lots })] : [];
  expect(moveValueOfDeals("DAX40", [...listed, { symbol: "US30", entry: 0, volume: 9 }].reverse(), rows)).toBe(value);
});
