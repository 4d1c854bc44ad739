import { expect, test } from "vitest";
import { createOrderPrices } from "./order-prices";
import { sizeByRisk } from "./risk-lot";
import { firstGuideLines } from "./stop-behind-swing";
import { TICKET_START } from "./ticket-forms";
import { TRADE_LINES_DEFAULT } from "./trade-lines-store";

const TICKET = {
  symbol: "EURUSD",
  form: { ...TICKET_START, riskUnit: "currency" as const, riskAmount: "100" },
  prices: createOrderPrices({ bid: 1.1, ask: 1.1002 }).getState(),
  terms: { digits: 5, stopDistance: 0, volumeMin: 0.01, volumeStep: 0.01, volumeMax: 0 },
};

test.each([
  ["short, inside the spread", "short", 1.1001, 0, "slAtMarket"],
  ["short, at the ask", "short", 1.1002, 0, "slAtMarket"],
  ["short, nearer than the broker allows", "short", 1.1005, 0.0005, "slAtMarket"],
  ["short, clear of the market", "short", 1.102, 0.0005, "none"],
  ["long, inside the spread", "long", 1.1001, 0, "slAtMarket"],
  ["long, clear of the market", "long", 1.0982, 0, "none"],
] as const)("a stop that the market has reached sizes no order: %s", (_case, direction, stop, stopDistance, adjust) => {
  const lines = { ...TRADE_LINES_DEFAULT, shown: true, longSl: stop, shortSl: stop };
  const result = sizeByRisk(direction, { ...TICKET, lines, terms: { ...TICKET.terms, stopDistance } });
  expect(result).toMatchObject({ adjust, blocked: adjust !== "none" });
  if (adjust !== "none") expect(result.lot).toBeNull();
});

test("the first lines keep away from the price, however near the last swing is", () => {
  const near = { swingLow: 1.1004, swingHigh: 1.0997, refPrice: 1.1, source: "swing" } as const;
  expect(firstGuideLines("EURUSD", 1.1, near, 5)).toEqual({ longSl: 1.098, shortSl: 1.102 });
  const far = { ...near, swingLow: 1.095, swingHigh: 1.105 };
  expect(firstGuideLines("EURUSD", 1.1, far, 5)).toEqual({ longSl: 1.0945, shortSl: 1.1055 });
});
