/*
 * Checks the liquidation maths from the single formulas up to the combined result for a planned
 * order, and then the chart labels that show such prices. The cases spread a shared fixture and
 * override only the fields they are about, so a changed number in a fixture shifts the expected
 * results of several cases. Prices are compared to a fixed number of decimals, because the
 * divisions seldom come out even.
 */
import { expect, test } from "vitest";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { distancePercent } from "../order-rules";
import { buildLiquidationLines, mergeBreakEvenIntoEntries } from "./chart-level-labels";
import { crossLiquidationPrice, impliedMaintenanceRatio } from "./cross-liquidation";
import { estimateLiquidationPrice, type LiquidationPreviewInput, liquidationPreview } from "./liquidation";
import { type PlannedPosition, plannedLiquidation } from "./planned-liquidation";

/**
 * Has neither a side nor a balance, so a case must add what it needs. The leverage matters only in
 * cases that switch to isolated margin.
 */
const CROSS = { entryPrice: 500, size: 10, leverage: 5, marginMode: "crossed", maintenanceRate: 0.004 };

// Isolated long: 500 × (1 - (1/10 - 0.004)) = 452. Cross long: (5000 - 1000) / (10 × 0.996) =
// 401.61. Other positions don't change the price, only the confidence.
test.each([
  ["isolated long", { side: "long", marginMode: "isolated", leverage: 10 }, 452, "good"],
  ["isolated short", { side: "short", marginMode: "isolated", leverage: 10 }, 548, "good"],
  ["cross long", { side: "long", availableBalance: 1000 }, 401.61, "good"],
  [
    "cross short with other positions",
    { side: "short", availableBalance: 1000, hasOtherPositions: true },
    597.61,
    "rough",
  ],
] as const)("the estimated liquidation price: %s", (_, change, price, confidence) => {
  const estimate = estimateLiquidationPrice({ ...CROSS, ...change });
  expect(estimate).toMatchObject({ price: expect.closeTo(price, 2), confidence });
});

// The cases for size and entry price leave the balance out too, so they also prove that both are
// checked before the balance.
test.each([
  [{ size: 0 }, "no_size"],
  [{ entryPrice: Number.NaN }, "no_price"],
  [{ marginMode: "isolated", leverage: 0 }, "no_leverage"],
  [{ availableBalance: null }, "no_balance"],
  // The balance covers all losses down to a price of 0, so there is no liquidation price.
  [{ availableBalance: 6000 }, "no_balance"],
])("there is no liquidation price with %o: %s", (change, reason) => {
  expect(estimateLiquidationPrice({ ...CROSS, side: "long", ...change })).toMatchObject({ price: null, reason });
});

/**
 * Half the entry price of the plan at the same size, so that the average entry of the enlarged
 * position, 150, differs from both.
 */
const OPEN = { side: "long", size: 1, entryPrice: 100, leverage: 10, marginMode: "isolated" } as const;
const PLAN: LiquidationPreviewInput = {
  market: "futures",
  action: "open",
  side: "long",
  plannedSize: 1,
  entryPrice: 200,
  selectedLeverage: 10,
  accountMarginMode: "isolated",
  availableUsdt: 1000,
  openPosition: null,
  hasOtherPositions: false,
};

// A planned size of 0 stands for a user who has only moved the leverage. That is worth a preview
// only if the leverage differs from the position's own and the margin is isolated.
test.each([
  ["a new position", {}, { mode: "open", size: 1, entryPrice: 200 }],
  ["an enlarged position", { openPosition: OPEN }, { mode: "open", size: 2, entryPrice: 150 }],
  ["another leverage", { openPosition: OPEN, plannedSize: 0, selectedLeverage: 5 }, { mode: "leverage", size: 1 }],
  ["the same leverage", { openPosition: OPEN, plannedSize: 0 }, { mode: "none", reason: "unchanged" }],
  [
    "another leverage of a cross position",
    { openPosition: { ...OPEN, marginMode: "crossed" }, plannedSize: 0, selectedLeverage: 5 },
    { mode: "none", reason: "cross_no_effect" },
  ],
  ["an order for the other side", { openPosition: OPEN, side: "short" }, { mode: "none", reason: "opposite_side" }],
  ["a close", { action: "close" }, { mode: "none", reason: "closing" }],
] as const)("the preview of the liquidation price for %s", (_, change, expected) => {
  expect(liquidationPreview({ ...PLAN, ...change })).toMatchObject(expected);
});

test("the liquidation price of an enlarged cross position is calculated from the exchange's current one", () => {
  const long = { seite: "long", menge: 10, einstieg: 500 } as const;
  // At 405 the long is worth 4050, and 1000 - 10 × (500 - 405) = 50 of the balance is left, so the
  // ratio is 50 / 4050.
  const ratio = impliedMaintenanceRatio([long], 1000, 405) ?? 0;
  expect(ratio).toBeCloseTo(0.012346, 6);
  expect(crossLiquidationPrice([{ seite: "long", menge: 20, einstieg: 510 }], 1000, ratio)).toBeCloseTo(465.75, 2);
  // A liquidation price equal to the entry would imply a ratio of 1000 / 5000 = 0.2. Ratios from
  // 0.1 upwards are rejected as implausible.
  expect(impliedMaintenanceRatio([long], 1000, 500)).toBeNull();
  // A long and a short position of the same size balance each other at every price.
  expect(crossLiquidationPrice([long, { ...long, seite: "short" }], 1000, 0)).toBeNull();
});

/**
 * The cast allows the fields that these tests don't need to be left out. The mode is "cross" here
 * and "crossed" in the account, and both spellings must be understood.
 */
const POSITION = {
  symbol: "BTCUSDT",
  holdSide: "long",
  size: 10,
  openPriceAvg: 500,
  marginMode: "cross",
  liquidationPrice: 405,
} as CryptoPosition;
/**
 * Adding 10 coins at 520 to the 10 held at 500 gives 20 coins at 510, the position of the previous
 * test, so the same 465.75 must come out.
 */
const ORDER: PlannedPosition = {
  pair: "BTCUSDT",
  market: "futures",
  action: "open",
  side: "long",
  plannedSize: 10,
  price: 520,
  mid: 520,
  selectedLeverage: 10,
  account: { marginMode: "crossed", leverage: {}, availableUsdt: 1000 },
  positions: { ok: true, konto: { guthabenUsdt: 1000 }, futures: { positions: [POSITION] } },
};

test("the liquidation price is exact if the exchange gives the current one, and otherwise an estimate", () => {
  expect(plannedLiquidation(ORDER)).toMatchObject({ price: expect.closeTo(465.75, 2), isRough: false });
  // Without the exchange's liquidation price no ratio can be derived, which forces the fallback to
  // the estimate.
  const unnamed = { ...POSITION, liquidationPrice: 0 };
  // A position in another pair makes the estimate rough, since it draws on the same balance.
  const other = { ...POSITION, symbol: "ETHUSDT" };
  const positions = { ...ORDER.positions, ok: true, futures: { positions: [unnamed, other] } };
  const rough = plannedLiquidation({ ...ORDER, positions });
  expect(rough).toMatchObject({ price: expect.closeTo((20 * 510 - 1000) / (20 * 0.996), 6), isRough: true });
});

test("if the exact calculation finds no liquidation price, no estimate is used", () => {
  // Long 10 at 500 and short 10 at 400 cancel out: 1000 - 5000 + 4000 leaves 0, so the exact price
  // is null. The estimate for the short alone would be about 498, and must not show up in its
  // place.
  const plan: PlannedPosition = { ...ORDER, side: "short", price: 400 };
  expect(plannedLiquidation(plan)).toMatchObject({ price: null, preview: { mode: "open" } });
});

// 90.001 and 90.004 both read 90.00 with two decimals. The shared line keeps the price of the
// first one, and the position with price 0 gets no line.
test("positions with the same liquidation price share a line", () => {
  const at = (holdSide: "long" | "short", liquidationPrice: number) => ({ holdSide, liquidationPrice });
  const lines = buildLiquidationLines(
    [at("long", 90.001), at("short", 90.004), at("long", 0), at("short", 110)],
    100,
    2,
    distancePercent,
  );
  expect(lines).toEqual([
    { id: "liq-90.00", price: 90.001, label: "LIQ 90.00 · 10.0 %", seite: "beide", gemeinsam: true },
    { id: "liq-110.00", price: 110, label: "LIQ 110.00 · 10.0 %", seite: "short", gemeinsam: false },
  ]);
});

test("a break-even close to its entry moves into the entry's label", () => {
  const entries = [
    { id: "a", price: 100, label: "Long 0.5 · +12 USDT" },
    { id: "b", price: 100, label: "Short" },
  ];
  // 100.1 is about 0.1 % from the entry, within the tolerance of 0.2 %, while 101 is about 1 %
  // away and stays a line of its own. Only the part of the label before the "·" moves, so "fee" is
  // dropped.
  const near = { id: "a", price: 100.1, label: "BE 100.10 · fee" };
  const far = { id: "b", price: 101, label: "BE 101" };
  expect(mergeBreakEvenIntoEntries(entries, [near, far])).toEqual({
    einstieg: [{ ...entries[0], label: "Long 0.5 · BE 100.10 · +12 USDT" }, entries[1]],
    be: [far],
  });
});
