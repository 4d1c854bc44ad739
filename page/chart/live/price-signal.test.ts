import { afterEach, expect, test, vi } from "vitest";
import { PriceSignal } from "./price-signal";

afterEach(() => void vi.useRealTimers());

test("listeners are called only a few times during a burst of prices, but always for the last price", async () => {
  vi.useFakeTimers();
  const signal = new PriceSignal();
  let price = 0;
  const heard: number[] = [];
  signal.onPrice(() => heard.push(price));
  for (price = 1; price <= 30; price++) {
    signal.changed();
    await vi.advanceTimersByTimeAsync(10);
  }
  price = 30;
  await vi.advanceTimersByTimeAsync(1000);
  expect(heard).toEqual([1, 20, 30]);
  signal.changed();
  await vi.advanceTimersByTimeAsync(0);
  expect(heard).toHaveLength(4);
});
