import { afterEach, expect, test } from "vitest";
import { notePublicPrices, priceDigits } from "./price-digits";
import { placeholderSymbol } from "./read-symbols";
import { forgetShownPrices } from "./shown-decimals";
import { SymbolListsStore } from "./symbol-lists";

const ACCOUNT = "mt5-1";
afterEach(() => {
  SymbolListsStore.setState({ lists: new Map() });
  forgetShownPrices();
});

test.each([
  ["XAGUSD", 3, 31.2],
  ["JP225", 0, 38_900],
  ["USDJPY", 3, 151.4],
  ["PEPEUSD", 9, 0.000033362],
])("%s has the %d decimals that its account says, whatever the price", (symbol, digits, price) => {
  const list = {
    symbols: [{ ...placeholderSymbol(symbol), digits, point: 10 ** -digits }],
    truncated: false,
    error: null,
  };
  SymbolListsStore.setState({ lists: new Map([[ACCOUNT, list]]) });
  notePublicPrices(symbol, 1.1234);
  expect(priceDigits(symbol, ACCOUNT, price)).toBe(digits);
});

test("the decimals of public prices follow from all prices seen so far, and before that from the current price", () => {
  const digits = (symbol: string, price: number) => priceDigits(symbol, "crypto-bitget", price);
  expect(["BTCUSD", "USDJPY", "EURUSD"].map((symbol) => digits(symbol, 100))).toEqual([2, 3, 5]);
  expect([digits("PEPEUSD", 0.000033362), digits("DOGEUSD", 0.35228), digits("XRPUSD", 2.0164)]).toEqual([9, 5, 4]);
  for (let more = 0; more < 8; more++) {
    notePublicPrices("BTCUSDT", 105_771.6 + more);
    notePublicPrices("PEPEUSDT", 0.000033362 + more * 1e-8);
  }
  expect([digits("BTCUSD", 100), digits("PEPEUSD", 100)]).toEqual([1, 9]);
});
