import { beforeEach, expect, test } from "vitest";
import { groupSymbolCatalogue, SYMBOL_CATALOGUE } from "../../symbol-catalogue";
import {
  clearCryptoCatalogue,
  cryptoCatalogueEntry,
  cryptoDisplaySymbols,
  setCryptoCatalogue,
  toExchangeSymbol,
} from "./crypto-catalogue";

beforeEach(() => clearCryptoCatalogue());

test("names of the page and pairs of an exchange", () => {
  expect(cryptoDisplaySymbols("bitget")).toEqual(["BTCUSD", "ETHUSD"]);
  setCryptoCatalogue([" solusdt ", "BTCEUR", "", 5], ["BTCUSDT"], "Bitget");
  expect(cryptoDisplaySymbols("bitget")).toEqual(["BTCUSD", "SOLUSD"]);
  expect(toExchangeSymbol("btcusd", "BITGET ")).toBe("BTCUSDT");
  expect(toExchangeSymbol("BTCUSD", "bitget", "spot")).toBeNull();
  expect(toExchangeSymbol("BTCUSDT", "bitget")).toBeNull();
  // Without an exchange the only one is meant, never one of several.
  expect(toExchangeSymbol("BTCUSD")).toBe("BTCUSDT");
  setCryptoCatalogue(["BTCUSDT"], [], "binance");
  expect(cryptoCatalogueEntry()).toBeNull();
});

test("the fixed catalogue by category", () => {
  const groups = groupSymbolCatalogue(SYMBOL_CATALOGUE);
  expect(groups.map(({ category, count }) => [category, count])).toEqual([
    ["Forex", 12],
    ["Indizes", 6],
    ["Krypto", 6],
    ["Metalle", 2],
    ["Rohstoffe", 3],
  ]);
  expect(groups[0]?.subs.map(({ sub }) => sub)).toEqual(["Majors", "Minors"]);
});
