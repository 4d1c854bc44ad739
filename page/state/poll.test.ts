import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setWindowSeen } from "../ui/window-sight";
import { keepAsking, type Poll, startPoll } from "./poll";
import { later } from "./test-host";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const ask = vi.fn<() => Promise<string>>();
const take = vi.fn();
let poll: Poll;

beforeEach(() => {
  vi.useFakeTimers();
  ask.mockReset().mockResolvedValue("news");
  take.mockReset();
});
afterEach(() => {
  poll?.end();
  vi.useRealTimers();
});

test("only one request runs at a time, and `askNow` during a request sends the next one directly after it", async () => {
  const slow = later<string>();
  ask.mockReturnValueOnce(slow.promise);
  poll = startPoll({ everyMs: 1000, ask, take });
  await pass(10_000);
  poll.askNow();
  expect(ask).toHaveBeenCalledTimes(1);
  slow.settle("old");
  await pass(0);
  expect(take.mock.calls).toEqual([["old"], ["news"]]);
  await pass(1000);
  expect(ask).toHaveBeenCalledTimes(3);
});

test("the poll asks less often after failures but never stops, and it asks at once when the network returns", async () => {
  const failed = vi.fn();
  ask.mockRejectedValue("down");
  poll = startPoll({ everyMs: 1000, slowestMs: 4000, ask, take, failed });
  await pass(1_000_000);
  expect(ask.mock.calls.length).toBeGreaterThan(200);
  expect(ask.mock.calls.length).toBeLessThan(300);
  expect(failed.mock.calls.slice(0, 2)).toEqual([
    ["down", 1],
    ["down", 2],
  ]);
  ask.mockClear().mockResolvedValue("news");
  window.dispatchEvent(new Event("online"));
  await pass(0);
  expect(take).toHaveBeenCalledTimes(1);
});

test.each([
  [30, 2],
  [9000, 1],
  [undefined, 56],
])(
  "after status 429 with a wait of %s s, the poll asks %s times in 55 s, and `askNow` doesn't wait",
  async (resetSeconds, times) => {
    ask.mockRejectedValue({ status: 429, message: "", data: { error: "rate_limited", resetSeconds } });
    poll = startPoll({ everyMs: 1000, ask });
    await pass(55_000);
    expect(ask).toHaveBeenCalledTimes(times);
    poll.askNow();
    expect(ask).toHaveBeenCalledTimes(times + 1);
  },
);

test("the poll goes on after a request that never ends, and after a listener that throws", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  ask.mockReturnValueOnce(new Promise(() => {}));
  take.mockImplementationOnce(() => {
    throw new Error("an odd answer");
  });
  poll = startPoll({ everyMs: 1000, ask, take });
  await pass(62_000);
  expect(take.mock.calls.length).toBeGreaterThan(1);
});

test("an answer that arrives after the end of the poll is dropped", async () => {
  const slow = later<string>();
  ask.mockReturnValueOnce(slow.promise);
  poll = startPoll({ everyMs: 1000, ask, take });
  poll.end();
  slow.settle("late");
  await pass(10_000);
  window.dispatchEvent(new Event("online"));
  await pass(0);
  expect(ask).toHaveBeenCalledTimes(1);
  expect(take).not.toHaveBeenCalled();
});

test("an answer that arrives after the computer slept is dropped, and the request is repeated", async () => {
  const slow = later<string>();
  ask.mockReturnValueOnce(slow.promise);
  poll = startPoll({ everyMs: 1000, ask, take });
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  slow.settle("of last night");
  await pass(0);
  expect(take.mock.calls).toEqual([["news"]]);
});

test("only a poll with `restsHidden` pauses while the window is hidden, and asks at once when the window is shown", async () => {
  setWindowSeen(false);
  poll = startPoll({ everyMs: 1000, ask, restsHidden: true });
  const money = vi.fn(async () => {});
  const other = startPoll({ everyMs: 1000, ask: money });
  await pass(5000);
  other.end();
  expect([ask.mock.calls.length, money.mock.calls.length]).toEqual([0, 6]);
  setWindowSeen(true);
  await pass(1000);
  expect(ask).toHaveBeenCalledTimes(2);
  // Hiding the window for a moment doesn't cause more requests.
  setWindowSeen(false);
  setWindowSeen(true);
  expect(ask).toHaveBeenCalledTimes(2);
});

test("`keepAsking` repeats a failed request and stops after the first answer", async () => {
  ask.mockRejectedValueOnce("down").mockRejectedValueOnce("down");
  const end = keepAsking(ask, take);
  await pass(60_000);
  expect(ask).toHaveBeenCalledTimes(3);
  expect(take.mock.calls).toEqual([["news"]]);
  end();
});
