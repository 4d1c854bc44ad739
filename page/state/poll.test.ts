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

test("one request at a time; who wants news while one runs gets them from the next", async () => {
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

test("failures make it slower, never silent, and a network that returns is used at once", async () => {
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
  "a server that takes no more for %s s is asked %s times in 55 s, and at once when it matters",
  async (resetSeconds, times) => {
    ask.mockRejectedValue({ status: 429, message: "", data: { error: "rate_limited", resetSeconds } });
    poll = startPoll({ everyMs: 1000, ask });
    await pass(55_000);
    expect(ask).toHaveBeenCalledTimes(times);
    poll.askNow();
    expect(ask).toHaveBeenCalledTimes(times + 1);
  },
);

test("neither a request that never ends nor a listener that breaks is the end of it", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  ask.mockReturnValueOnce(new Promise(() => {}));
  take.mockImplementationOnce(() => {
    throw new Error("an odd answer");
  });
  poll = startPoll({ everyMs: 1000, ask, take });
  await pass(62_000);
  expect(take.mock.calls.length).toBeGreaterThan(1);
});

test("an answer that comes after the end is dropped", async () => {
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

test("an answer that lay there while the computer slept is asked for again", async () => {
  const slow = later<string>();
  ask.mockReturnValueOnce(slow.promise);
  poll = startPoll({ everyMs: 1000, ask, take });
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  slow.settle("of last night");
  await pass(0);
  expect(take.mock.calls).toEqual([["news"]]);
});

test("only what is just looked at rests while the window is hidden, and is new when it is seen again", async () => {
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
  // Whoever only leafs through his windows brings no more questions.
  setWindowSeen(false);
  setWindowSeen(true);
  expect(ask).toHaveBeenCalledTimes(2);
});

test("what is asked until it succeeds is answered once", async () => {
  ask.mockRejectedValueOnce("down").mockRejectedValueOnce("down");
  const end = keepAsking(ask, take);
  await pass(60_000);
  expect(ask).toHaveBeenCalledTimes(3);
  expect(take.mock.calls).toEqual([["news"]]);
  end();
});
