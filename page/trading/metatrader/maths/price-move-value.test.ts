import { expect, test } from "vitest";
import { exchangeRate } from "../ticket/follow-price-move";
import { type PriceMoveFacts, type PriceMoveValue, priceMoveValue, steadyMoveValue } from "./price-move-value";

const SILVER = { units: 5000, currency: "USD" };
const silver: PriceMoveFacts = {
  record: { trade_tick_value: 5, trade_tick_size: 0.001 },
  shown: 4800,
  contract: { lot: SILVER, rate: 0.9, price: 31, margin: 1500 },
};

test.each<[string, Partial<PriceMoveFacts>, PriceMoveValue | null]>([
  ["the broker's tick value", {}, { perLot: 5000, from: "broker" }],
  ["the account's own trades", { record: null }, { perLot: 4800, from: "trades" }],
  [
    "the account's own trades, because the broker reports 0",
    { record: { trade_tick_value: 0, trade_tick_size: 0.001 } },
    { perLot: 4800, from: "trades" },
  ],
  ["the usual lot", { record: null, shown: null }, { perLot: 4500, from: "contract" }],
  [
    "nothing, because the margin is higher than the value of the usual lot",
    { record: null, shown: null, contract: { lot: SILVER, rate: 0.9, price: 31, margin: 150_000 } },
    null,
  ],
  [
    "nothing, because the usual lot or the exchange rate is unknown",
    { record: null, shown: null, contract: null },
    null,
  ],
])("calculates the value of a price move from %s", (_, facts, value) => {
  expect(priceMoveValue({ ...silver, ...facts })).toEqual(value);
});

test("small changes of the exchange rate are ignored, and a better source replaces a worse one", () => {
  const first: PriceMoveValue = { perLot: 1000, from: "contract" };
  expect(steadyMoveValue(first, { perLot: 1009, from: "contract" })).toBe(first);
  expect(steadyMoveValue(first, { perLot: 1011, from: "contract" })?.perLot).toBe(1011);
  const told: PriceMoveValue = { perLot: 10_000, from: "trades" };
  expect(steadyMoveValue(first, told)).toBe(told);
  expect(steadyMoveValue(told, first)).toBe(told);
  expect(steadyMoveValue(told, null)).toBe(told);
});

test("converts with the account's own quotes, and through the dollar if necessary", async () => {
  const quotes: Record<string, number> = { EURUSD: 1.25, USDJPY: 150, EURGBP: 0.8 };
  const rate = (from: string, to: string) => exchangeRate(from, to, async (pair) => quotes[pair] ?? null);
  expect(await Promise.all([rate("GBP", "EUR"), rate("EUR", "EUR"), rate("NZD", "EUR")])).toEqual([1.25, 1, null]);
  expect(await rate("JPY", "EUR")).toBeCloseTo(1 / 187.5, 8);
});
