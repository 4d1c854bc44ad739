import { expect, test } from "vitest";
import { resolveOrderflowSource } from "./orderflow-source";
import { formatCompact, formatFootprintValue, formatOrderflowVolume } from "./volume-format";

test.each([
  ["crypto-bitget-demo", "futures", "ethusd", "bitget", null],
  ["binance", "spot", "BTCUSD", "binance", null],
  ["crypto-binance", "futures", "BTCUSD", "okx", "binanceFutures"],
  ["crypto-kraken", "futures", "BTCUSD", "okx", "noFeed"],
  [null, "spot", "BTCUSD", "binance", "noBroker"],
] as const)("the order flow of %s %s %s comes from %s", (exchange, marketType, symbol, from, reference) =>
  expect(resolveOrderflowSource(exchange, marketType, symbol)).toEqual({ exchange: from, marketType, reference }),
);

test("a coin without open books has no order flow", () =>
  expect(resolveOrderflowSource("bitget", "spot", "SOLUSD")).toBeNull());

test.each([
  [0.004, "0"],
  [0.0067, "0.0067"],
  [-1500, "-1.5k"],
  [99.6, "100"],
  [120.4, "120"],
  [999_999, "1000k"],
  [1_234_567, "1.2M"],
])("%d fits a cell as %s", (value, text) => expect(formatCompact(value)).toBe(text));

test("amounts are worth what their price says", () => {
  expect(formatFootprintValue(2, 100_000, "usd")).toBe("$200k");
  expect(formatFootprintValue(2, Number.NaN, "usd")).toBe("$0");
  expect([0.00012, 1.5, 12_340, 1_250_000, 12_500_000].map((usd) => formatOrderflowVolume(usd, 1, "usd"))).toEqual([
    "$0.0001",
    "$1.5",
    "$12k",
    "$1.3M",
    "$13M",
  ]);
});
