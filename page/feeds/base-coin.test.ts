import { expect, test } from "vitest";
import { baseCoinOf, coinsPerUnit, requestCoinOf } from "./base-coin";

// Symbol, the name that panels are compared by, the coin that a request may name.
test.each([
  ["BTCUSD", "BTC", "BTC"],
  ["btc-usdt", "BTC", "BTC"],
  ["BTC-USDT-SWAP", "BTC", "BTC"],
  ["BTCUSDT.P", "BTC", "BTC"],
  ["BTCPERP", "BTC", "BTC"],
  ["XRPUSD", "XR", "XRP"],
  ["appusdt", "AP", "APP"],
  ["GBPUSD", "GB", "GBP"],
  ["USDCUSDT", "USDC", "USDC"],
  ["USDJPY", "USDJPY", "USDJPY"],
  ["NAS100", "NAS100", "NAS100"],
  ["1INCHUSD", "1INCH", "1INCH"],
  ["1000BONKUSD", "1000BONK", "BONK"],
  ["1000000MOG-USDT", "1000000MOG", "MOG"],
])("%s", (symbol, compared, requested) => {
  expect([baseCoinOf(symbol), requestCoinOf(symbol)]).toEqual([compared, requested]);
  expect(`${coinsPerUnit(symbol)}${requested}`).toBe(compared.startsWith("1000") ? compared : `1${requested}`);
});
