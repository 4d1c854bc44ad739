import { expect, test } from "vitest";
import { SWING_LEVELS_DEFAULT } from "../../../chart/swing-levels-store";
import { instrumentOf } from "../../../state/accounts/symbols/instrument";
import { sizeByRisk } from "../maths/risk-lot";
import { firstGuideLines } from "../maths/stop-behind-swing";
import { createOrderPrices } from "./order-prices";
import { checkOrder } from "./order-ticket";
import { TICKET_START } from "./ticket-forms";

const TICKET = {
  symbol: "EURUSD",
  form: { ...TICKET_START, riskUnit: "currency" as const, riskAmount: "100" },
  prices: {
    ...createOrderPrices({ bid: 1.1, ask: 1.1002 }).getState(),
    moveValue: { perLot: 100_000, from: "broker" } as const,
  },
  terms: {
    digits: 5,
    priceStep: 0,
    pip: 0.0001,
    stopDistance: 0,
    volumeMin: 0.01,
    volumeStep: 0.01,
    volumeMax: 0,
    likelyStep: 0.01,
  },
};

const CLASSIC = { mode: "classic", symbol: "EURUSD", unlisted: false, isMarketClosed: false } as const;

test.each([
  ["short, inside the spread", "short", 1.1001, 0, "slAtMarket"],
  ["short, at the ask", "short", 1.1002, 0, "slAtMarket"],
  ["short, closer than the broker allows", "short", 1.1005, 0.0005, "slAtMarket"],
  ["short, far enough from the price", "short", 1.102, 0.0005, "none"],
  ["long, inside the spread", "long", 1.1001, 0, "slAtMarket"],
  ["long, far enough from the price", "long", 1.0982, 0, "none"],
] as const)(
  "no order is sent with a stop that the price has already reached: %s",
  (_, direction, stop, stopDistance, adjust) => {
    const form = { ...TICKET.form, linesShown: true, longSl: stop, shortSl: stop, sl: String(stop) };
    const ticket = { ...TICKET, form, terms: { ...TICKET.terms, stopDistance } };
    const result = sizeByRisk(direction, ticket);
    expect(result).toMatchObject({ adjust, blocked: adjust !== "none" });
    if (adjust !== "none") expect(result.lot).toBeNull();
    const order = checkOrder(direction === "long" ? "buy" : "sell", { ...ticket, ...CLASSIC });
    expect("fault" in order).toBe(adjust !== "none");
  },
);

test.each([
  ["sell", 1.1, "30"],
  ["buy", 150, "30"],
  ["buy", 2630, "262"],
] as const)(
  "to %s at %d with a stop at %s, which lacks a digit or is meant in pips, sends no order",
  (side, price, sl) => {
    const prices = { ...TICKET.prices, quote: { bid: price, ask: price } };
    const order = (form: object) =>
      checkOrder(side, { ...TICKET, ...CLASSIC, prices, form: { ...TICKET.form, ...form } });
    expect(order({ sl })).toEqual({ fault: "trade.feedbackSlTooFar" });
    const far = side === "buy" ? price / 2 : price * 2;
    expect(order({ sl: String(far) })).toEqual({ volume: 0.1, sl: far, tp: null });
  },
);

test("a target within the spread would close the position with a loss, so no order is sent", () => {
  const buy = (tp: string) => checkOrder("buy", { ...TICKET, ...CLASSIC, form: { ...TICKET.form, tp } });
  expect(buy("1.10015")).toEqual({ fault: "trade.feedbackTpSideBuy" });
  expect(buy("1.1003")).toEqual({ volume: 0.1, sl: null, tp: 1.1003 });
});

test.each(["", "0", "-2"])("a reward of %j times the risk isn't accepted for an order with a stop", (rr) => {
  const form = { ...TICKET.form, rr, linesShown: true, longSl: 1.09 };
  const ticket = { ...TICKET, form };
  for (const moveValue of [TICKET.prices.moveValue, null]) {
    const result = sizeByRisk("long", { ...ticket, prices: { ...TICKET.prices, moveValue } });
    expect(result).toMatchObject({ adjust: "noReward", blocked: true });
  }
  // Without a stop there is no target either, so the reward isn't needed.
  expect(sizeByRisk("long", { ...ticket, form: { ...form, longSl: null } })).toMatchObject({
    adjust: "noSl",
    lot: 0.1,
  });
});

const SHARE = { volumeMin: 1, volumeStep: 1, volumeMax: 500 };
const INDEX = { volumeMin: 0.1, volumeStep: 0.1, volumeMax: 50 };
const UNTOLD = { volumeMin: 0, volumeStep: 0, volumeMax: 0 };

test.each([
  ["0.10", SHARE, "typed.tooSmall", "1 Lot"],
  ["1", SHARE, 1],
  ["1.9", SHARE, 1],
  ["500", SHARE, 500],
  ["501", SHARE, "typed.tooLarge", "500 Lot"],
  ["0.02", INDEX, "typed.tooSmall", "0.1 Lot"],
  ["0.3", INDEX, 0.3],
  ["0.19", INDEX, 0.1],
  ["0.129", UNTOLD, 0.13],
  ["0.004", UNTOLD, 0.01],
  ["900", UNTOLD, 900],
] as const)("%s typed lots of a symbol with the limits %o are sent as %s", (lot, limits, expected, limit?: string) => {
  const form = { ...TICKET_START, lot, linesShown: true };
  const ticket = { ...TICKET, ...CLASSIC, form, terms: { ...TICKET.terms, ...limits } };
  for (const mode of ["classic", "risk"] as const)
    expect(checkOrder("buy", { ...ticket, mode })).toMatchObject(
      typeof expected === "number" ? { volume: expected } : { fault: expected, values: { limit } },
    );
});

test.each(["1.000", "1,000"])("%s shares are refused, because they can mean one or a thousand", (lot) => {
  const ticket = { ...TICKET, ...CLASSIC, form: { ...TICKET.form, lot }, terms: { ...TICKET.terms, ...SHARE } };
  expect(checkOrder("buy", ticket)).toMatchObject({ fault: "typed.twoMeanings" });
  expect(checkOrder("buy", { ...ticket, terms: TICKET.terms })).toMatchObject({ volume: 1 });
});

test("if the value of a price move is unknown, the typed lots are used, and the stop is sent", () => {
  const form = { ...TICKET.form, linesShown: true, longSl: 1.09 };
  const size = (moveValue: null | undefined) =>
    sizeByRisk("long", { ...TICKET, form, prices: { ...TICKET.prices, moveValue } });
  expect(size(null)).toMatchObject({
    adjust: "noMoveValue",
    lot: 0.1,
    slPrice: 1.09,
    tpPrice: 1.1206,
    actualRisk: null,
  });
  expect(size(undefined)).toMatchObject({ blocked: true, lot: null });
});

test("the first stop lines keep their distance from the price, even if the last swing is very close", () => {
  const { terms } = TICKET;
  const near = { swingLow: 1.1004, swingHigh: 1.0997, refPrice: 1.1, source: "swing" } as const;
  const quote = { bid: 1.1, ask: 1.1 };
  expect(firstGuideLines(quote, near, terms)).toEqual({
    longSl: 1.098,
    shortSl: 1.102,
    isBehindSwings: false,
  });
  const far = { ...near, swingLow: 1.095, swingHigh: 1.105 };
  expect(firstGuideLines(quote, far, terms)).toEqual({
    longSl: 1.0945,
    shortSl: 1.1055,
    isBehindSwings: true,
  });
});

test.each([
  ["XAUUSD", 2000, 1.6, 1.6],
  ["DAX40", 20_000, 20, 16],
])("the first stop lines for %s are so far away that an order by risk doesn't need the whole margin", (...row) => {
  const [symbol, mid, distance, leastDistance] = row;
  const terms = { ...TICKET.terms, digits: 2, pip: instrumentOf(symbol, { digits: 2 }).pip };
  const quote = { bid: mid - 0.1, ask: mid + 0.1 };
  const near = { ...SWING_LEVELS_DEFAULT, swingLow: mid - 1.1, swingHigh: mid + 1.1 };
  const linesAt = (away: number) => ({ longSl: mid - away, shortSl: mid + away });
  expect(firstGuideLines(quote, SWING_LEVELS_DEFAULT, terms)).toMatchObject(linesAt(distance));
  expect(firstGuideLines(quote, near, terms)).toMatchObject(linesAt(leastDistance));
});

test.each([
  ["XAUUSD", { bid: 1999.85, ask: 2000.15 }, 2, 0],
  ["XTIUSD", { bid: 71.48, ask: 71.52 }, 2, 0.5],
  ["NATGAS", { bid: 3.1, ask: 3.13 }, 3, 0],
  ["JP225", { bid: 38_900, ask: 38_930 }, 0, 0],
  ["SOLUSD", { bid: 8.1, ask: 8.12 }, 2, 0],
  ["HBARUSD", { bid: 0.28, ask: 0.281 }, 5, 0],
])("the ticket accepts its own first stop lines for %s", (symbol, quote, digits, stopDistance) => {
  const terms = { ...TICKET.terms, digits, stopDistance, pip: instrumentOf(symbol, { digits }).pip };
  const prices = { ...TICKET.prices, quote };
  const form = { ...TICKET.form, ...firstGuideLines(quote, SWING_LEVELS_DEFAULT, terms) };
  for (const direction of ["long", "short"] as const)
    expect(sizeByRisk(direction, { ...TICKET, terms, prices, form }).blocked).toBe(false);
});

test("levels between two price steps are rounded to the nearest step, in both modes", () => {
  const terms = { ...TICKET.terms, digits: 2, priceStep: 0.25 };
  const prices = {
    ...TICKET.prices,
    quote: { bid: 21_400, ask: 21_401.5 },
    moveValue: { perLot: 1, from: "broker" } as const,
  };
  const form = { ...TICKET.form, sl: "21380.37", tp: "21440.4", linesShown: true, longSl: 21_380.37 };
  const ticket = { ...TICKET, symbol: "NAS100", terms, prices, form, unlisted: false, isMarketClosed: false };
  expect(checkOrder("buy", { ...ticket, mode: "classic" })).toMatchObject({ sl: 21_380.25, tp: 21_440.5 });
  // The target is 42.5 above the ask price. This is twice the distance of the rounded stop, not of the dragged one.
  expect(checkOrder("buy", { ...ticket, mode: "risk" })).toMatchObject({ sl: 21_380.25, tp: 21_444 });
});

test.each(["classic", "risk"] as const)(
  "without typed lots, the ticket in the mode %j says that they are missing",
  (mode) => {
    const form = { ...TICKET.form, lot: "", linesShown: true };
    expect(checkOrder("buy", { ...TICKET, ...CLASSIC, mode, form })).toEqual({ fault: "trade.lotMissing" });
  },
);
