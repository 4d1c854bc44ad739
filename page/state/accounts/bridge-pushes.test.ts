/*
 * Checks how pushes from the main process and prices from the server's bridge data reach the
 * listeners, and which prices count as valid. Push channels and a small server stand in for the
 * host. They are installed before the import, and the module is loaded anew for each test, because
 * its subscriptions and relay state live at module level.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeLifecycleState, Tick, TickSubscription } from "../../../src/page-api/types";
import { normalizeTicks } from "../prices/ticks-normalize";
import { installHost, pushChannel, serverOf } from "../test-host";

const tick: Tick = { connection_id: "c1", symbol: "EURUSD", bid: 1.1, ask: 1.2, time: 5 };

beforeEach(() => {
  vi.useFakeTimers();
  vi.resetModules();
});
afterEach(() => vi.useRealTimers());

test("all listeners share one subscription at the main process, and one that throws doesn't stop the others", async () => {
  const ticks = pushChannel<Tick>();
  const onTick = vi.fn(ticks.on);
  installHost({ bridge: { onTick } });
  const { addTickListener } = await import("./bridge-pushes");
  const seen: string[] = [];
  const leave = [
    addTickListener(() => {
      throw new Error("a broken view");
    }),
    addTickListener(() => {
      seen.push("a");
      leave[1]?.();
    }),
    addTickListener((value) => {
      seen.push("b");
      expect(value).toBe(tick);
    }),
  ];
  ticks.send(tick);
  ticks.send(tick);
  // The second listener removes itself during the first tick. It therefore misses the second tick,
  // while the third listener gets both.
  expect(seen).toEqual(["a", "b", "b"]);
  expect(onTick).toHaveBeenCalledTimes(1);
  for (const end of leave) end();
  expect(ticks.listeners).toBe(0);
  // With the last listener gone, the subscription at the main process has ended, so a new listener
  // must open it again.
  addTickListener(() => {});
  expect(ticks.listeners).toBe(1);
});

test("a push without a connection id is ignored", async () => {
  const figures = pushChannel<never>();
  installHost({ bridge: { onAccount: figures.on } });
  const { addAccountListener } = await import("./bridge-pushes");
  const heard = vi.fn();
  addAccountListener(heard);
  // A wrong type, a missing id and an event that is null must all be dropped without an error. The
  // last event shows that valid ones still pass.
  for (const event of [{ connection_id: true }, {}, null, { connection_id: "a" }]) figures.send(event as never);
  expect(heard.mock.calls).toEqual([[{ connection_id: "a" }]]);
});

test("after a restart, the bridge program gets all subscriptions again", async () => {
  const state = pushChannel<BridgeLifecycleState>();
  const subscribeTicks = vi.fn(async (_: TickSubscription) => ({ ok: false as const, error: "bridge not running" }));
  installHost({ bridge: { subscribeTicks, onState: state.on } });
  const { requestTickSubscription } = await import("./bridge-pushes");
  await requestTickSubscription("c1", ["EURUSD"], "active", "chart-main");
  await requestTickSubscription("c1", ["EURUSD", "XAUUSD"], "watch", "watchlist");
  await requestTickSubscription("c1", ["US30"], "active", "chart-main");
  await requestTickSubscription("c2", ["BTCUSD"], "active", "chart-2");
  // An empty list removes the stored subscription, so nothing is renewed for `c2`.
  await requestTickSubscription("c2", [], "active", "chart-2");
  subscribeTicks.mockClear();
  state.send("crashed");
  expect(subscribeTicks).not.toHaveBeenCalled();
  state.send("running");
  // `US30` has replaced `EURUSD` for `chart-main`, which keeps its first place because a `Map`
  // keeps the position of a key that is set again.
  expect(subscribeTicks.mock.calls.map(([{ subscriber, symbols }]) => [subscriber, symbols])).toEqual([
    ["chart-main", ["US30"]],
    ["watchlist", ["EURUSD", "XAUUSD"]],
  ]);
});

test("prices of accounts that only the server can reach arrive every second, without outdated ones", async () => {
  let status: string | undefined;
  let isDown = false;
  const connections = () => [
    { connectionId: "far", status, ticks: { EURUSD: { bid: 1, ask: 2 }, DEAD: { bid: 0, ask: 2 } } },
    { id: "local", ticks: [{ symbol: "EURUSD", bid: 3, ask: 4 }] },
  ];
  const server = serverOf({
    "/api/bridge/data": () => {
      if (isDown) throw 500;
      return { connections: connections() };
    },
  });
  installHost({ api: server });
  const { addTickListener, setRelayedTickConnections } = await import("./bridge-pushes");
  const { setBridgeDataEnabled, subscribeBridgeData } = await import("./bridge-data");
  const asked = async (ms: number) => {
    const before = server.asked.length;
    await vi.advanceTimersByTimeAsync(ms);
    return server.asked.length - before;
  };
  setBridgeDataEnabled(true);
  setRelayedTickConnections(["far"]);
  const leaveData = subscribeBridgeData(() => {});
  // Without a tick listener the normal pause of 2 s applies. The first request went out on
  // subscribing, before the count, so those at 2, 4, 6, 8 and 10 s remain.
  expect(await asked(10_000)).toBe(5);
  leaveData();
  await asked(60_000);

  const seen = vi.fn();
  const leave = addTickListener(seen);
  // The answer from more than a minute ago is still in the snapshot, but its prices are too old to
  // pass on.
  expect(seen).not.toHaveBeenCalled();
  const leaveDataAgain = subscribeBridgeData(() => {});
  // The relay asked once when it started, and now asks at 1 to 9 s. That makes ten answers, each
  // with one valid price, since `DEAD` has a bid of 0.
  expect(await asked(9500)).toBe(9);
  expect(seen.mock.calls).toEqual(
    Array(10).fill([{ connection_id: "far", symbol: "EURUSD", bid: 1, ask: 2, time: null }]),
  );
  isDown = true;
  // While prices are relayed, failures don't lengthen the pause of one second.
  expect(await asked(60_000)).toBe(60);
  isDown = false;
  // The server has lost the account, so its last known prices are outdated.
  status = "offline";
  await asked(10_000);
  expect(seen).toHaveBeenCalledTimes(10);
  leave();
  // Lets a pause that began at the faster pace run out, so that the next count measures the normal
  // pace.
  await asked(1000);
  expect(await asked(10_000)).toBe(5);
  leaveDataAgain();
  expect(await asked(10_000)).toBe(0);
  setBridgeDataEnabled(false);
});

test("only valid prices are used, whether the server sends a list or an object", () => {
  const list = [{ symbol: "EURUSD", bid: 1.1, ask: 1.2 }, null, { symbol: "", bid: 1, ask: 1 }];
  expect([...normalizeTicks([...list, { symbol: "X", bid: 0, ask: 1 }])]).toEqual([["EURUSD", { bid: 1.1, ask: 1.2 }]]);
  expect(normalizeTicks({ EURUSD: { bid: 1, ask: Number.NaN } }).size).toBe(0);
  expect(normalizeTicks(null).size).toBe(0);
});
