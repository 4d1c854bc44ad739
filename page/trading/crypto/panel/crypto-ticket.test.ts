import { expect, test } from "vitest";
import type { CryptoPosition, FuturesAccountMeta } from "../../../state/server/crypto-types";
import { keepRule } from "../pair/kept-rules";
import { typedQuantity } from "./close-quantity";
import { type CryptoForm, cryptoFormOf, formOfPair } from "./crypto-form";
import { type CryptoTicket, firstLeverage, leverageOptions, orderFees, orderOf } from "./crypto-ticket";

const RULE = {
  pricePrecision: 2,
  quantityPrecision: 4,
  minTradeAmount: 0.0001,
  minTradeUsdt: 5,
  sizeStep: 0.001,
  baseCoin: "BTC",
  online: true,
  takerFeeRate: 0.0006,
};
const ISOLATED: FuturesAccountMeta = { marginMode: "isolated", leverage: { long: 10, short: 20 } };

const ticket = (form: Partial<CryptoForm>, other: Partial<CryptoTicket> = {}): CryptoTicket => ({
  pair: "BTCUSDT",
  market: "spot",
  unit: "usd",
  rule: RULE,
  account: ISOLATED,
  mid: 50_000,
  ...other,
  form: { ...formOfPair(cryptoFormOf("new panel"), "BTCUSDT", "usd"), ...form },
});
const futures = (form: Partial<CryptoForm>, other: Partial<CryptoTicket> = {}) =>
  ticket(form, { market: "futures", ...other });
const inCoins = { unit: "coin" } as const;
const selling = { spotSide: "sell", orderType: "limit" } as const;

test.each<[string, CryptoTicket, object]>([
  ["a spot purchase spends USDT", ticket({ amount: "10.99" }), { quoteSize: "10.99" }],
  ["a spot purchase that is typed in coins", ticket({ amount: "0.001" }, inCoins), { quoteSize: "50" }],
  [
    "a spot limit order has a size that is rounded down and a rounded price",
    ticket({ ...selling, amount: "0.123456", limitPrice: "50000.126" }, inCoins),
    { size: "0.1234", price: "50000.13" },
  ],
  ["an amount in USD is the margin of a futures order", futures({ amount: "100" }), { size: "0.02" }],
  ["each side has its own leverage", futures({ amount: "100", side: "short" }), { size: "0.04" }],
  [
    "a cross-margin account has one leverage for both sides",
    futures({ amount: "100" }, { account: { marginMode: "crossed", leverage: { cross: 5, long: 10 } } }),
    { size: "0.01" },
  ],
  [
    "an amount in coins isn't multiplied by the leverage, but rounded down to the step",
    futures({ amount: "0.0219" }, inCoins),
    { size: "0.021" },
  ],
  [
    "the size of a limit order in USD is calculated from its limit price",
    futures({ amount: "100", orderType: "limit", limitPrice: "40000" }),
    { size: "0.025", price: "40000" },
  ],
])("%s", (_, asked, body) => {
  expect(orderOf(asked)).toMatchObject({ ok: true, body });
});

test.each<[string, CryptoTicket, string]>([
  ["an empty amount", futures({ amount: "" }), "amountInvalid"],
  ["an amount that could mean one dollar or a thousand", ticket({ amount: "1.000" }), "amountInvalid"],
  ["an amount in USD without a price", futures({ amount: "100" }, { mid: null }), "amountInvalid"],
  ["a margin in USD if the leverage isn't known", futures({ amount: "100" }, { account: null }), "leverageUnknown"],
  ["less than the exchange's minimum", ticket({ amount: "4.99" }), "tooSmall"],
  ["a limit order without a price", ticket({ ...selling, amount: "1" }, inCoins), "priceInvalid"],
  // A sale with a limit of 50.126 instead of 50,126 would be filled at any market price.
  [
    "a limit price with a thousands separator that looks like a decimal point",
    ticket({ ...selling, amount: "100", limitPrice: "50.126" }),
    "priceInvalid",
  ],
  [
    "a pair whose trading is suspended",
    futures({ amount: "100" }, { rule: { ...RULE, online: false } }),
    "symbolNotTradeable",
  ],
])("rejects %s", (_, asked, errorKey) => {
  expect(orderOf(asked)).toMatchObject({ ok: false, errorKey });
});

test.each([
  ["spot", 100],
  // With a leverage of 20 for short positions, a margin of 100 USD gives a position of 2000 USD.
  ["futures", 2000],
] as const)(
  "a %s sale in USD is never worth more than the typed amount, whatever its limit price is",
  (market, most) => {
    const sold = (limitPrice: string, mid: number | null) => {
      const form = { amount: "100", limitPrice, orderType: "limit", side: "short", spotSide: "sell" } as const;
      const order = orderOf(ticket(form, { market, mid }));
      return order.ok && "size" in order.body ? Number(order.body.size) : 0;
    };
    for (const limit of ["5000", "49999", "60000"])
      expect(sold(limit, 50_000) * Math.max(Number(limit), 50_000)).toBeLessThanOrEqual(most);
    expect(sold("50000", 50_000)).toBeGreaterThan(0);
    // Without a current price, it isn't known at which price the order would be filled.
    expect(sold("5000", null)).toBe(0);
  },
);

test("offers the leverages that the pair allows, and starts with the account's own", () => {
  expect([leverageOptions(8), leverageOptions(undefined)]).toEqual([[1, 2, 3, 5, 8], [1]]);
  const cross = (leverage: number) => ({ marginMode: "crossed", leverage: { cross: leverage } });
  expect([firstLeverage(cross(20), 5, 10), firstLeverage(cross(0), 3, 10), firstLeverage(null, 0, 10)]).toEqual([
    10, 3, 5,
  ]);
});

test("fees are calculated from the position and not from its margin, and only if the fee rate is known", () => {
  expect(orderFees(futures({ amount: "100" }))).toEqual({ taker: expect.closeTo(0.6), maker: null });
  const { takerFeeRate: _, ...rule } = RULE;
  expect(orderFees(futures({ amount: "100" }, { rule }))).toBeNull();
});

test("a typed part is rounded to the exchange's step, and can't be larger than the position", () => {
  keepRule("okx", "BTCUSDT", "futures", RULE);
  const position = { symbol: "BTCUSDT", holdSide: "long", available: 0.02 } as CryptoPosition;
  const typed = (text: string, unit: "coin" | "usd", price: number | null = 50_000) =>
    typedQuantity("okx", position, { text, unit, price });
  expect([typed("0.01239", "coin"), typed("500", "usd"), typed("0.02", "coin")]).toEqual(["0.012", "0.01", "0.02"]);
  expect([typed("0.03", "coin"), typed("1001", "usd"), typed("500", "usd", null), typed("", "coin")]).toEqual(
    Array(4).fill(null),
  );
  // The whole position is worth 1000.1262 or 1000.1238 USD. The field accepts up to 1000.13 or 1000.12.
  expect([typed("1000.13", "usd", 50_006.31), typed("1000.12", "usd", 50_006.19)]).toEqual(["0.02", "0.02"]);
});
