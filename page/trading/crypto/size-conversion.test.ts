import { expect, test } from "vitest";
import { stateFrom } from "../../state/test-host";
import { convertOrderSize, type SizeConversionOptions, type SizeTarget } from "./size-conversion";
import { OrderSizeUnitStore, orderSizeUnitFor, type SizeUnit } from "./size-units";

type Case = [amount: number, from: SizeUnit, to: SizeTarget, options: SizeConversionOptions, native: number | string];

test.each<Case>([
  [100, "usd", "coin", { price: 50_000, precision: 4 }, 0.002],
  [0.3, "coin", "coin", { step: 0.1 }, 0.3],
  [10.999, "usd", "quote", { precision: 2 }, 10.99],
  [0.5, "coin", "quote", { price: 20_000.004, precision: 2 }, 10_000],
  [7, "contracts", "contracts", { step: 5 }, 5],
  [7, "contracts", "contracts", {}, 7],
  [1000, "usd", "lots", { price: 100, contractSize: 10, step: 0.01 }, 1],
  [1, "usd", "coin", { price: 50_000, precision: 4 }, "Gerundete Größe ist 0 (zu klein)"],
  [0.5, "contracts", "contracts", {}, "Gerundete Größe ist 0 (zu klein)"],
  [1, "lots", "coin", {}, "Lots sind bei Krypto nicht anwendbar"],
  [1, "usd", "lots", { price: 100 }, "Kurs/Kontraktgröße fehlt für USD→Lots"],
  [1, "usd", "coin", { price: 0 }, "Kurs fehlt für USD→Coin"],
  [Number.NaN, "usd", "coin", { price: 1 }, "Ordergröße muss > 0 sein"],
])("%s %s in %s with %o: %s", (amount, from, to, options, expected) => {
  const result = convertOrderSize(amount, from, to, options);
  expect(result.ok ? result.native : result.reason).toBe(expected);
});

test("the unit of each connection is stored, and an invalid stored unit is ignored", () => {
  const { setUnit } = OrderSizeUnitStore.getState();
  setUnit("crypto-bitget", "coin");
  setUnit("", "coin");
  const { units } = OrderSizeUnitStore.getState();
  expect(units).toEqual({ "crypto-bitget": "coin" });
  expect(orderSizeUnitFor(units, "crypto-bitget", "crypto")).toBe("coin");
  expect([orderSizeUnitFor(units, "crypto-okx", "crypto"), orderSizeUnitFor(units, null, "MT5")]).toEqual([
    "usd",
    "lots",
  ]);
  expect(stateFrom(OrderSizeUnitStore, { units: { a: "bags", b: "usd" } }).units).toEqual({ b: "usd" });
});
