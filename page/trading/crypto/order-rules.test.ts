import { describe, expect, test } from "vitest";
import { plainNumber } from "../../ui/decimal";
import { floorToStep, formatDecimal } from "./decimal-text";
import { parseLeverage, validateFuturesOrder, validatePlanOrder, validateSpotOrder } from "./order-rules";
import { tradeErrorKey, tradeErrorKeyOf } from "./trade-errors";

const rule = { quantityPrecision: 3, pricePrecision: 1, minTradeAmount: 0.001, minTradeUsdt: 10, online: true };

describe("decimal strings", () => {
  test.each([
    [1e-8, "0.00000001"],
    [-1.25e-7, "-0.000000125"],
    [1.5e21, "1500000000000000000000"],
    [12.5, "12.5"],
  ])("%d is written without an exponent", (value, text) => expect(plainNumber(value)).toBe(text));

  test.each([
    ["1,239", 2, "floor", "1.23"],
    ["1,239", 2, "round", "1.24"],
    [0.000000015, 8, "floor", "0.00000001"],
    // With binary fractions, 4.35 * 100 is 434.99…, and 123456.789 isn't exact. Both errors would change the order.
    [4.35, 2, "floor", "4.35"],
    [123456.789, 12, "floor", "123456.789"],
    [100, 0, "floor", "100"],
    ["2.50", 2, "floor", "2.5"],
    ["1.000,50", 2, "floor", "1000.5"],
    [0.0004, 3, "floor", null],
    ["0", 2, "floor", null],
    [-1, 2, "round", null],
    ["abc", 2, "floor", null],
    ["", 2, "floor", null],
    [undefined, 2, "floor", null],
  ] as const)("%s with %i decimals, %s: %s", (value, decimals, mode, text) => {
    expect(formatDecimal(value, decimals, mode)).toBe(text);
  });

  test("a size is rounded down to a multiple of the step", () => {
    expect(floorToStep(0.3, 0.1)).toBe(0.3);
    expect(floorToStep(0.7999, 0.25)).toBe(0.75);
    expect(floorToStep(5, 0)).toBe(5);
  });
});

describe("spot", () => {
  const order = { symbol: "BTCUSDT", side: "buy", orderType: "limit", size: "0.5", price: "100.04", rule } as const;
  test.each([
    ["a limit order", {}, { size: "0.5", price: "100" }],
    ["a market sale below the minimum value", { side: "sell", orderType: "market", size: 0.01 }, { size: "0.01" }],
    ["a market purchase", { orderType: "market", quoteSize: "25.999" }, { quoteSize: "25.99" }],
    ["a market purchase below the minimum value", { orderType: "market", quoteSize: 9.999 }, "tooSmall"],
    ["a limit order below the minimum value", { size: 0.09 }, "tooSmall"],
    ["below the minimum size", { rule: { ...rule, minTradeAmount: 1 } }, "tooSmall"],
    ["trading is suspended", { rule: { ...rule, online: false } }, "symbolNotTradeable"],
    ["it isn't known whether trading is suspended", { rule: { ...rule, online: undefined } }, "symbolStatusUnknown"],
    [
      "a way out at the market price while trading is suspended",
      { rule: { ...rule, online: false }, side: "sell", orderType: "market" },
      { size: "0.5" },
    ],
    ["no size", { size: "" }, "amountInvalid"],
    ["no price", { price: undefined }, "priceInvalid"],
  ] as const)("%s", (_, change, expected) => {
    const check = validateSpotOrder({ ...order, ...change });
    if (typeof expected === "string") return expect(check).toEqual({ ok: false, errorKey: expected });
    const { symbol, side, orderType } = { ...order, ...change };
    expect(check).toEqual({ ok: true, body: { market: "spot", symbol, side, orderType, ...expected } });
  });
});

describe("futures", () => {
  const order = {
    symbol: "BTCUSDT",
    side: "long",
    action: "open",
    orderType: "market",
    size: "0.0157",
    leverageAcknowledged: true,
    rule: { ...rule, sizeStep: "0.002" },
  } as const;
  test.each([
    ["the size is rounded down to the step", {}, { size: "0.014" }],
    ["typed with a comma", { size: "0,0157" }, { size: "0.014" }],
    ["a limit order", { orderType: "limit", price: "99.96" }, { size: "0.014", price: "100" }],
    ["the leverage warning isn't confirmed", { leverageAcknowledged: false, size: "x" }, "leverageAck"],
    ["less than one step", { size: 0.0019 }, "tooSmall"],
    ["below the minimum size", { rule: { ...rule, minTradeAmount: 1 } }, "tooSmall"],
    ["a limit order without a price", { orderType: "limit" }, "priceInvalid"],
    ["trading is suspended", { rule: { ...rule, online: false } }, "symbolNotTradeable"],
    [
      "a way out at the market price while trading is suspended",
      { rule: { ...rule, online: false }, action: "close" },
      {},
    ],
    [
      "a closing limit order while trading is suspended",
      { rule: { ...rule, online: false }, action: "close", orderType: "limit", price: 100 },
      "symbolNotTradeable",
    ],
    [
      "a closing limit order, with stored rules",
      { rule: { ...rule, online: undefined }, action: "close", orderType: "limit", price: 100 },
      { price: "100" },
    ],
  ] as const)("%s", (_, change, expected) => {
    const check = validateFuturesOrder({ ...order, ...change });
    if (typeof expected === "string") return expect(check).toEqual({ ok: false, errorKey: expected });
    expect(check).toMatchObject({ ok: true, body: { market: "futures", leverage_acknowledged: true, ...expected } });
  });
});

test.each([
  ["half a position is rounded down to the exchange's step", {}, { size: "0.006", triggerPrice: "99.9" }],
  ["a limit order gets the price of its trigger", { orderType: "limit" }, { executePrice: "99.9" }],
  ["a size below one step", { size: 0.0015 }, "tooSmall"],
  ["no price", { triggerPrice: 0 }, "priceInvalid"],
] as const)("a stop order: %s", (_, change, expected) => {
  const stop = { symbol: "BTCUSDT", side: "long", action: "close", orderType: "market", size: 0.00625 } as const;
  const steps = { ...rule, quantityPrecision: 3, sizeStep: 0.002, pricePrecision: 1 };
  const check = validatePlanOrder({ ...stop, triggerPrice: 99.99, leverageAcknowledged: true, rule: steps, ...change });
  if (typeof expected === "string") return expect(check).toEqual({ ok: false, errorKey: expected });
  expect(check).toMatchObject({ ok: true, body: expected });
});

test.each([
  [409, undefined, "notConnected"],
  [409, "execution_in_progress", "inProgress"],
  [409, "insufficient_balance", "notConnected"],
  [403, "insufficient_balance", "forbidden"],
  [400, "exchange_unreachable", "exchangeUnreachable"],
  [503, "idempotency_unavailable", "idempotencyUnavailable"],
  [503, undefined, "unknown"],
  [undefined, "size_step", "precision"],
  [500, undefined, "unknown"],
])("status %s with code %s means %s", (status, code, key) => {
  expect(tradeErrorKey(status, code)).toBe(key);
  if (status) expect(tradeErrorKeyOf({ status, message: "", data: { error: code } })).toBe(key);
});

test.each([
  ["007", 7],
  [" 100 ", 100],
  ["0", null],
  ["101", null],
  ["5x", null],
])("the leverage %s is read as %s", (text, leverage) => expect(parseLeverage(text)).toBe(leverage));
