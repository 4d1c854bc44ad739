import { beforeEach, describe, expect, test, vi } from "vitest";
import { BrokerStore } from "../../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import type { Connection } from "../../state/types";
import { BrokerSymbolListsStore } from "./broker-symbol-lists-store";
import type { BrokerSymbolList } from "./broker-symbols";
import { type ChartMarketRequest, resolveChartMarket, type TicketMarket } from "./chart-market";
import { type ChartSourceInputs, resolveChartSource } from "./chart-source";

const mt = (id: string, change: Partial<Connection> = {}): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: `${id} Ltd`,
  state: "connected",
  enabled: true,
  local: true,
  ...change,
});
const bitget = mt("crypto-bitget", { platform: "crypto" });
const listOf = (id: string, names: string[], complete = true): BrokerSymbolList => ({
  connectionId: id,
  broker: `${id} Ltd`,
  platform: "mt5",
  state: "connected",
  symbols: names.map(placeholderSymbol),
  complete,
});
const namesOf = (list?: BrokerSymbolList) => new Set(list?.symbols.map(({ name }) => name));

describe("where a chart's prices come from", () => {
  const resolve = (change: Partial<ChartSourceInputs>) => {
    const lists = change.lists ?? [];
    return resolveChartSource({
      symbol: "XAUUSD",
      connections: [mt("a"), mt("b")],
      activeBroker: mt("a"),
      symbolNameSet: namesOf(lists.find((list) => list.connectionId === "a")),
      binding: null,
      symbolsByConnection: Object.fromEntries(lists.map((list) => [list.connectionId, namesOf(list)])),
      lists,
      overrideId: null,
      tradeHere: true,
      ...change,
    });
  };
  const onA = listOf("a", ["XAUUSD", "EURUSD"]);
  const onB = listOf("b", ["XAUUSD", "US500.cash"]);
  const boundToB = { connectionId: "b", broker: "b Ltd", platform: "mt5" };

  beforeEach(() => clearCryptoCatalogue());

  test.each<[string, Partial<ChartSourceInputs>, { at: string | null; as?: string; trades?: string | null }]>([
    ["from the active account", { lists: [onA, onB] }, { at: "a", trades: "a" }],
    ["from the account chosen for the symbol", { lists: [onA, onB], binding: boundToB }, { at: "b", trades: "b" }],
    ["from the account chosen for the panel", { lists: [onA, onB], overrideId: "b" }, { at: "b", trades: "b" }],
    [
      "from an account on which the symbol is called XAUUSD.m",
      { lists: [listOf("a", ["XAUUSD.m"])] },
      { at: "a", as: "XAUUSD.m" },
    ],
    [
      "from an account with another name for the market",
      { symbol: "SPX500", lists: [onA, onB] },
      { at: "b", as: "US500.cash" },
    ],
    [
      "from the next account that lists the symbol, not from a disconnected one",
      {
        symbol: "SPX500",
        connections: [mt("a"), mt("b", { state: "reconnecting" }), mt("c")],
        lists: [onA, onB, listOf("c", ["US500"])],
      },
      { at: "c", as: "US500" },
    ],
    [
      "from no account, if the only account with the symbol is gone",
      { symbol: "SPX500", connections: [mt("a")], lists: [onA, onB] },
      { at: null },
    ],
    ["from no account, if no account lists the symbol", { symbol: "DOGEUSD", lists: [onA, onB] }, { at: null }],
    // When a chart falls back to another account than the chosen one, orders must not go to that account.
    [
      "from another account, which gets no orders, while the panel's account has an incomplete list",
      { lists: [onA, listOf("b", ["EURUSD"], false)], overrideId: "b" },
      { at: "a" },
    ],
    [
      "from another account, which gets no orders, while the symbol's account has no list",
      { lists: [onA], binding: boundToB },
      { at: "a" },
    ],
  ])("%s", (_, change, { at, as, trades = null }) => {
    const state = resolve(change);
    expect(state.viewConnectionId).toBe(at);
    expect(state.viewSymbol).toBe(as ?? change.symbol ?? "XAUUSD");
    expect(state.tradeTarget?.connectionId ?? null).toBe(trades);
    expect(state.marketFallbackBlocked).toBe(at === null);
    expect(state.overrideLacksSymbol).toBe(false);
  });

  test("only a complete list proves that the chosen account lacks the symbol", () => {
    const lists = [onA, listOf("b", ["EURUSD"])];
    expect(resolve({ lists, overrideId: "b" }).overrideLacksSymbol).toBe(true);
    const connections = [mt("a"), mt("b", { state: "reconnecting" })];
    expect(resolve({ lists, overrideId: "b", connections }).overrideLacksSymbol).toBe(false);
  });

  test("an exchange is the source of the pairs in its catalogue", () => {
    setCryptoCatalogue(["BTCUSDT"], [], "bitget");
    const state = resolve({ symbol: "BTCUSD", connections: [bitget], overrideId: bitget.id, activeBroker: null });
    expect(state).toMatchObject({ chartSource: { kind: "crypto" }, hasOverride: true, viewSourceTradeable: true });
  });
});

test("a Bitget chart shows the market on which the user's order tickets trade", () => {
  const ticket = (market: "spot" | "futures", group: "blue" | "red" = "blue") => ({ group, market });
  const resolve = (tickets: readonly TicketMarket[], change: Partial<ChartMarketRequest> = {}) => {
    const request = { connected: true, group: "blue", override: null, shown: null } as const;
    const answer = resolveChartMarket({ ...request, ...change }, tickets);
    return answer.status === "ready" ? `${answer.marketType} by ${answer.origin}` : answer.status;
  };
  expect(resolve([])).toBe("usdt-futures by default");
  expect(resolve([ticket("spot")])).toBe("spot by group");
  expect(resolve([ticket("spot", "red")])).toBe("spot by connection");
  expect(resolve([ticket("futures", "red"), ticket("spot")])).toBe("spot by group");
  const both = [ticket("spot"), ticket("futures", "red")];
  expect(resolve(both, { group: "none" })).toBe("spot by connection");
  expect(resolve(both, { group: "none", shown: "usdt-futures" })).toBe("usdt-futures by connection");
  expect(resolve([ticket("spot")], { shown: "usdt-futures" })).toBe("spot by group");
  expect(resolve([ticket("spot")], { override: "usdt-futures" })).toBe("usdt-futures by override");
  expect(resolve([ticket("spot")], { connected: false })).toBe("unavailable");
});

describe("the accounts' symbol lists", () => {
  const answers: Record<string, string[]> = {};
  const symbols = vi.fn(async ({ connection_id }: { connection_id: string }) => ({
    ok: true,
    result: { symbols: (answers[connection_id] ?? []).map((name) => ({ name })) },
  }));
  const load = (...connections: Connection[]) => {
    BrokerStore.getState().setConnections(connections);
    BrokerSymbolListsStore.getState().load(connections);
  };
  const asked = () => symbols.mock.calls.map(([{ connection_id }]) => connection_id).join("");
  const names = () => BrokerSymbolListsStore.getState().lists.map((list) => [...namesOf(list)].join());

  beforeEach(() => {
    vi.useFakeTimers();
    vi.stubGlobal("terminal", { bridge: { symbols } });
    symbols.mockClear();
    return () => {
      load();
      vi.useRealTimers();
    };
  });

  test("are read once, even if the accounts' order changes, and an empty answer is requested again", async () => {
    answers.a = ["XAUUSD"];
    answers.b = [];
    load(mt("a"), mt("b"), bitget);
    load(mt("b"), mt("a"));
    await vi.advanceTimersByTimeAsync(0);
    expect(asked()).toBe("ab");
    expect(names()).toEqual(["XAUUSD"]);
    expect(BrokerSymbolListsStore.getState().loading).toBe(true);
    answers.b = ["EURUSD"];
    await vi.advanceTimersByTimeAsync(60_000);
    expect(asked()).toBe("abb");
    expect(names()).toEqual(["EURUSD", "XAUUSD"]);
    expect(BrokerSymbolListsStore.getState().loading).toBe(false);
  });

  test("an answer for an account that is gone is ignored", async () => {
    answers.a = ["XAUUSD"];
    load(mt("a"));
    load();
    await vi.advanceTimersByTimeAsync(0);
    expect(names()).toEqual([]);
  });
});
