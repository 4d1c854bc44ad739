import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeAccountEvent, BridgePositionsEvent } from "../../../src/page-api/types";
import { installHost, pushChannel } from "../test-host";
import { isCurrent } from "./account-figures";
import { type AccountNews, changeMtPosition, currentFigures, followAccounts, openMtPositions } from "./account-news";
import { useAccountSummary, useAccountSummaryOutdated, useOpenSwap } from "./account-summaries";
import { setBridgeDataEnabled } from "./bridge-data";
import { BrokerStore } from "./broker-store";

let connections: unknown;
let status: number;
let figures = pushChannel<BridgeAccountEvent>();
let positions = pushChannel<BridgePositionsEvent>();
let news: AccountNews;
let leave: () => void;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse("2026-03-04T12:00:00Z") });
  connections = [];
  status = 200;
  figures = pushChannel();
  positions = pushChannel();
  installHost({
    api: { fetch: async () => ({ status, ok: status === 200, data: { connected: true, connections } }) },
    bridge: { onAccount: figures.on, onPositions: positions.on },
  });
  setBridgeDataEnabled(true);
  leave = followAccounts((next) => {
    news = next;
  });
});
afterEach(() => {
  cleanup();
  leave();
  setBridgeDataEnabled(false);
  BrokerStore.getState().resetBrokerAuswahl();
  vi.useRealTimers();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const entry = (connectionId: string, balance: number, more: object = {}) => ({
  connectionId,
  account: { balance },
  positions: [],
  ...more,
});
const push = (connection_id: string, balance: number) =>
  act(() => figures.send({ connection_id, balance } as BridgeAccountEvent));
const list = (connection_id: string, ...rows: object[]) =>
  act(() => positions.send({ connection_id, positions: rows } as BridgePositionsEvent));
const balance = () => currentFigures(news, "A")?.balance ?? null;

/** For each test: the steps, and after each step the balance with which orders may be calculated. */
const STORIES: Record<string, (readonly [step: () => unknown, expected: number | null])[]> = {
  "a push of the bridge program counts more than the server's older figures": [
    [() => answer(entry("A", 1000)), 1000],
    [() => push("A", 900), 900],
    [() => pass(5900), 900],
    [() => pass(2100), 1000],
  ],
  "if the server fails, the last balance soon can't be used for orders": [
    [() => answer(entry("A", 1000)), 1000],
    [() => fail(), 1000],
    [() => pass(12_000), null],
    [() => push("A", 900), 900],
  ],
  "pushed figures stay valid while the bridge program sends anything about the account": [
    [() => fail(), null],
    [() => push("A", 900), 900],
    [() => pass(8000), 900],
    [() => list("A"), 900],
    [() => pass(8000), 900],
    [() => pass(4000), null],
  ],
  "after the computer's clock is set back, old figures still become outdated": [
    [() => answer(entry("A", 1000)), 1000],
    [() => fail(), 1000],
    [() => vi.setSystemTime(Date.now() - 3_600_000), 1000],
    [() => pass(12_000), null],
  ],
  "after the computer has slept, old figures are outdated": [
    [() => fail(), null],
    [() => push("A", 900), 900],
    [() => vi.setSystemTime(Date.now() + 8 * 3_600_000), 900],
    [() => pass(2000), null],
  ],
  "the server's last known balance of a disconnected account isn't used": [
    [() => answer(entry("A", 1000, { status: "offline" })), null],
    [() => answer(entry("A", 1000, { status: "connected" })), 1000],
  ],
  "an answer without a list of accounts is ignored": [
    [() => answer({}), null],
    [() => answer(entry("A", 1000)), 1000],
  ],
};
const answer = async (...told: unknown[]) => {
  connections = told.length === 1 && Object.keys(told[0] as object).length === 0 ? told[0] : told;
  await pass(2000);
};
const fail = async () => {
  status = 503;
  await pass(2000);
};

test.each(Object.entries(STORIES))("%s", async (_, steps) => {
  for (const [step, expected] of steps) {
    await step();
    expect(balance()).toBe(expected);
  }
});

test("an empty list of positions counts only if the account itself sent it", async () => {
  const told = (id: string) => isCurrent(news.positions.get(id)?.receivedAt, news.now);
  const held = () => openMtPositions(news).map(({ connectionId, ticket }) => `${connectionId}${ticket}`);
  await answer(entry("A", 1, { positions: [{ ticket: 1 }] }), entry("B", 1, { positions: [{ ticket: "2" }] }));
  expect([held(), told("A"), told("B")]).toEqual([["A1", "B2"], true, true]);
  // The bridge program may leave out an empty list.
  act(() => positions.send({ connection_id: "A" } as BridgePositionsEvent));
  expect([held(), told("A")]).toEqual([["B2"], true]);
  // The server's list still contains the closed position for a moment.
  await pass(2000);
  expect(held()).toEqual(["B2"]);
  // An account that is missing in the answer keeps its positions until they are outdated.
  await answer(entry("A", 1));
  expect([held(), told("B")]).toEqual([["B2"], true]);
  await pass(12_000);
  expect([held(), told("A"), told("B")]).toEqual([[], true, false]);
});

test("the result of a command stays visible until the server's list contains it", async () => {
  const rows = [{ ticket: "1" }, { ticket: "2", sl: 1.1, slProfit: -5 }];
  const shown = () => openMtPositions(news).map(({ ticket, sl, slProfit }) => [ticket, sl, slProfit]);
  await answer(entry("A", 1, { positions: rows }));
  changeMtPosition("A", "1", null);
  changeMtPosition("A", "2", { sl: 1.2, slProfit: null });
  await pass(12_000);
  expect(shown()).toEqual([["2", 1.2, null]]);
  await answer(entry("A", 1, { positions: [{ ticket: "2", sl: 1.2, slProfit: 7 }] }));
  expect(shown()).toEqual([["2", 1.2, 7]]);
});

test("for some seconds, an outdated list from the bridge program doesn't undo the result of a command", async () => {
  const outdated = () => list("A", { ticket: "1" }, { ticket: "2", sl: 1.1 });
  const shown = () => openMtPositions(news).map(({ ticket, sl }) => [ticket, sl]);
  outdated();
  changeMtPosition("A", "1", null);
  changeMtPosition("A", "2", { sl: 1.2, slProfit: null });
  outdated();
  expect(shown()).toEqual([["2", 1.2]]);
  await pass(4000);
  outdated();
  expect(shown()).toEqual([
    ["1", null],
    ["2", 1.1],
  ]);
});

test("the profit at a stop stays known if only the server sends it", async () => {
  const shown = () => openMtPositions(news).map(({ sl, slProfit }) => [sl, slProfit]);
  list("A", { ticket: "1", sl: 1.1 });
  await answer(entry("A", 1, { positions: [{ ticket: "1", sl: 1.1, slProfit: -5 }] }));
  list("A", { ticket: "1", sl: 1.1 });
  expect(shown()).toEqual([[1.1, -5]]);
  list("A", { ticket: "1", sl: 1.2 });
  expect(shown()).toEqual([[1.2, null]]);
});

test("invalid fields don't affect the rest of the position or other positions", async () => {
  const odd = { ticket: 7, symbol: "EURUSD", type: 0, volume: "1", openPrice: null, sl: 1.1, profit: Number.NaN };
  await answer(null, 5, entry("A", 1, { broker: {}, currency: 7, positions: [null, odd, { type: "BUY", tp: 0 }] }));
  expect(openMtPositions(news)).toMatchObject([
    { ticket: null, symbol: null },
    { ticket: "7", symbol: "EURUSD", type: null, volume: null, sl: 1.1, profit: null, broker: null, currency: null },
    { type: "buy", tp: null },
  ]);
});

test("the summary shows the active account, and says if the figures are outdated", async () => {
  const account = (id: string) =>
    ({ id, platform: "mt5", label: id, broker: id, state: "connected", enabled: true, local: true }) as const;
  const positions = [{ swap: -1.25 }, { swap: -0.5 }];
  await answer(entry("empty", Number.NaN), entry("A", 1000, { broker: "Far", positions }), entry("B", 2000));
  expect(renderHook(() => useOpenSwap(["A", "B"])).result.current).toBe(-1.75);
  const { result } = renderHook(() => ({ summary: useAccountSummary(), outdated: useAccountSummaryOutdated() }));
  expect(result.current).toMatchObject({ summary: { broker: "Far", balance: 1000 }, outdated: null });
  act(() => BrokerStore.getState().setActiveBroker(account("B")));
  expect(result.current.summary?.balance).toBe(2000);
  const { summary } = result.current;
  push("A", 7);
  await pass(2000);
  expect(result.current.summary).toBe(summary);
  await fail();
  await pass(12_000);
  expect(result.current).toMatchObject({ summary: { balance: 2000 }, outdated: expect.any(Number) });
  act(() => BrokerStore.getState().setActiveBroker(account("gone")));
  expect(result.current).toEqual({ summary: null, outdated: null });
});
