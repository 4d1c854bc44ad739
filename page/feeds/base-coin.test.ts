import { expect, test } from "vitest";
import { coinsPerUnit, recordedNameOf, requestCoinOf } from "./base-coin";

test.each([
  ["BTCUSD.m", 1, "BTC", "BTCUSD"],
  ["btc-usdt", 1, "BTC", "BTCUSD"],
  ["USDCUSDT", 1, "USDC", "USDCUSD"],
  ["EURUSD", 1, "EUR", "EURUSD"],
  ["NAS100", 1, "NAS100", "NAS100"],
  ["1INCHUSD", 1, "1INCH", "1INCHUSD"],
  ["1000BONKUSD", 1000, "BONK", "BONKUSD"],
  ["1000000MOG-USDT", 1_000_000, "MOG", "MOGUSD"],
])("the price of %s is for %i of the coin %s", (symbol, count, coin, recorded) =>
  expect([coinsPerUnit(symbol), requestCoinOf(symbol), recordedNameOf(symbol)]).toEqual([count, coin, recorded]),
);
