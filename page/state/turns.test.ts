import { expect, test, vi } from "vitest";
import { later } from "./test-host";
import { atOnce, inTurn } from "./turns";

test("requests that aren't urgent run one at a time after the urgent ones, and a hanging account delays them only briefly", async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  const ask = (name: string, answer: Promise<unknown> = Promise.resolve()) =>
    void inTurn(() => {
      asked.push(name);
      return answer;
    });
  const [list, bars, hanging] = [later<void>(), later<void>(), later<void>()];
  ask("a", hanging.promise);
  ask("b");
  ask("c");
  void atOnce(list.promise);
  await vi.advanceTimersByTimeAsync(1000);
  list.settle();
  await vi.advanceTimersByTimeAsync(50);
  void atOnce(bars.promise);
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked).toEqual([]);
  bars.settle();
  await vi.advanceTimersByTimeAsync(200);
  expect(asked).toEqual(["a"]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(asked).toEqual(["a", "b", "c"]);
  vi.useRealTimers();
});
