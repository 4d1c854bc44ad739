/*
 * Checks which feed is chosen for an exchange, market and symbol, and how amounts are written in
 * either unit.
 */
import { expect, test } from "vitest";
import { resolveOrderflowSource } from "./orderflow-source";
import { formatVolume } from "./volume-format";

// The columns are the id, market, symbol, expected feed and expected reason. A null reason means
// that the user's own exchange is used.
test.each([
  ["crypto-bitget-demo", "futures", "ethusd", "bitget", null],
  ["binance", "spot", "BTCUSD", "binance", null],
  ["crypto-binance", "futures", "BTCUSD", "okx", "binanceFutures"],
  ["crypto-kraken", "futures", "BTCUSD", "okx", "noFeed"],
  [null, "spot", "BTCUSD", "binance", "noBroker"],
] as const)("the order flow of %s %s %s comes from %s", (exchange, marketType, symbol, from, reference) =>
  expect(resolveOrderflowSource(exchange, marketType, symbol)).toEqual({ exchange: from, marketType, reference }),
);

test("a coin without an order-flow feed has no source", () =>
  expect(resolveOrderflowSource("bitget", "spot", "SOLUSD")).toBeNull());

test("amounts are shown in coins, or in dollars at the given price", () => {
  expect(formatVolume(2, 100_000, "usd")).toBe("$200k");
  // A price that is not a positive number gives an amount of 0 instead of "NaN".
  expect(formatVolume(2, Number.NaN, "usd")).toBe("$0");
  expect(formatVolume(0.004, 100_000, undefined)).toBe("0.004");
});
