/*
 * Checks how the shared poll of the bridge data reacts to failures, unanswered requests, sign-outs
 * and a lack of listeners. The fake host answers through `fetch`, `polls` counts those calls, and
 * `pass` moves the fake clock. Each test imports the module after the host is installed, and gets
 * a new copy of it, because the snapshot, the listeners and the poll live at module level.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installHost } from "../test-host";

const fetch = vi.fn();
let online = true;

beforeEach(() => {
  vi.useFakeTimers();
  vi.resetModules();
  fetch.mockReset().mockResolvedValue({ status: 200, ok: true, data: { connections: [] } });
  installHost({ api: { fetch } });
  online = true;
  // A getter instead of a fixed value, so that a test can change `online` while a poll is running.
  vi.spyOn(navigator, "onLine", "get").mockImplementation(() => online);
});
afterEach(async () => {
  // Stop the polls: the next test loads the module again, and the old one would still react to events.
  (await import("./bridge-data")).setBridgeDataEnabled(false);
  vi.useRealTimers();
});

const polls = () => fetch.mock.calls.length;
/**
 * The async variant also lets promise callbacks run, so `pass(0)` is enough to deliver an answer
 * that is already there.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("failures keep the last data and make the polls rarer, until a poll succeeds", async () => {
  const { bridgeDataSnapshot, setBridgeDataEnabled, subscribeBridgeData } = await import("./bridge-data");
  setBridgeDataEnabled(true);
  const listener = vi.fn();
  subscribeBridgeData(listener);
  await pass(0);
  const good = bridgeDataSnapshot();
  expect(good).toMatchObject({ data: { connections: [] }, errorStreak: 0 });
  fetch.mockResolvedValue({ status: 500, ok: false });
  // The pause doubles from 2000 ms with each failure until the limit: after the third failure it
  // would be 16,000 ms, but stays at 15,000.
  for (const [wait, streak] of [
    [2000, 1],
    [4000, 2],
    [8000, 3],
    [15_000, 4],
    [15_000, 5],
  ] as const) {
    const before = polls();
    await pass(wait - 1);
    expect(polls()).toBe(before);
    await pass(1);
    // Comparing with `good` also proves that `updatedAt` still names the last success.
    expect(bridgeDataSnapshot()).toEqual({ ...good, errorStreak: streak });
  }
  fetch.mockResolvedValue({ status: 200, ok: true, data: {} });
  await pass(15_000);
  expect(bridgeDataSnapshot()).toMatchObject({ data: {}, errorStreak: 0 });
  // One success, five failures and one more success. Subscribing added no call, because there was
  // no answer yet.
  expect(listener).toHaveBeenCalledTimes(7);
});

test("a request without an answer delays the bridge data and the list of accounts only for a while", async () => {
  const { bridgeDataSnapshot, setBridgeDataEnabled, subscribeBridgeData } = await import("./bridge-data");
  const { loadConnections } = await import("./connections");
  fetch.mockReturnValue(new Promise(() => {}));
  setBridgeDataEnabled(true);
  subscribeBridgeData(() => {});
  const list = loadConnections();
  await pass(15_000);
  expect(bridgeDataSnapshot().errorStreak).toBe(1);
  expect(await list).toEqual([]);
  fetch.mockResolvedValue({ status: 200, ok: true, data: { connected: true } });
  // By now the unanswered poll counts as one failure, so the next one follows after 4000 ms.
  await pass(4000);
  expect(bridgeDataSnapshot().data).toEqual({ connected: true });
});

test("an answer from before a sign-out never reaches the next user", async () => {
  const { bridgeDataSnapshot, setBridgeDataEnabled, subscribeBridgeData } = await import("./bridge-data");
  const { AuthStore } = await import("../server/auth-store");
  const answers: ((answer: unknown) => void)[] = [];
  fetch.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  const seen = vi.fn();
  subscribeBridgeData(({ data }) => seen(data));
  setBridgeDataEnabled(true);
  AuthStore.setState({ authenticated: false, userId: null });
  setBridgeDataEnabled(false);
  setBridgeDataEnabled(true);
  // Each switch to true asks at once, so both requests are open, and the first belongs to the
  // former user.
  expect(polls()).toBe(2);
  answers[0]?.({ status: 200, ok: true, data: { connections: ["the first user's"] } });
  await pass(0);
  expect(bridgeDataSnapshot().data).toBeNull();
  answers[1]?.({ status: 200, ok: true, data: { connections: ["the second user's"] } });
  await pass(0);
  // The null comes from the sign-out, which publishes the empty snapshot. The late first answer
  // causes no call.
  expect(seen.mock.calls).toEqual([[null], [{ connections: ["the second user's"] }]]);
});

test("the server is polled only while there are listeners and the computer is online", async () => {
  const { setBridgeDataEnabled, subscribeBridgeData } = await import("./bridge-data");
  setBridgeDataEnabled(true);
  await pass(60_000);
  expect(polls()).toBe(0);
  online = false;
  const leave = subscribeBridgeData(() => {
    throw new Error("a broken view");
  });
  await pass(60_000);
  expect(polls()).toBe(0);
  online = true;
  window.dispatchEvent(new Event("online"));
  await pass(2000);
  // One poll at the `online` event and one 2000 ms later, although the listener throws each time.
  expect(polls()).toBe(2);
  leave();
  await pass(60_000);
  expect(polls()).toBe(2);
});
