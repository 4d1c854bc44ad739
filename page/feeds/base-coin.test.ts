import { expect, test } from "vitest";
import { baseCoinOf, requestCoinOf } from "./base-coin";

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
])("%s", (symbol, compared, requested) => {
  expect([baseCoinOf(symbol), requestCoinOf(symbol)]).toEqual([compared, requested]);
});
