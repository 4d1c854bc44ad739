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

test("the terminal's symbols and an exchange's pairs are converted into each other", () => {
  expect(cryptoDisplaySymbols("bitget")).toEqual(["BTCUSD", "ETHUSD"]);
  setCryptoCatalogue([" solusdt ", "BTCEUR", "", 5], ["BTCUSDT"], "Bitget");
  expect(cryptoDisplaySymbols("bitget")).toEqual(["BTCUSD", "SOLUSD"]);
  expect(toExchangeSymbol("btcusd", "BITGET ")).toBe("BTCUSDT");
  expect(toExchangeSymbol("BTCUSD", "bitget", "spot")).toBeNull();
  expect(toExchangeSymbol("BTCUSDT", "bitget")).toBeNull();
  // Without a name, the only known exchange is used. If several are known, none of them is used.
  expect(toExchangeSymbol("BTCUSD")).toBe("BTCUSDT");
  setCryptoCatalogue(["BTCUSDT"], [], "binance");
  expect(cryptoCatalogueEntry()).toBeNull();
});

test("the built-in symbols are grouped by category", () => {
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
