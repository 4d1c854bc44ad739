import { act, renderHook } from "@testing-library/react";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { BrokerStore } from "../accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../accounts/symbols/crypto-catalogue";
import {
  anySymbolLoadPending,
  holdSymbolLoad,
  setSymbolListComplete,
  subscribeSymbolLoads,
} from "../accounts/symbols/symbol-list-status";
import { loadTradeChoices, saveTradeChoice } from "../trade-choices";
import type { Connection } from "../types";
import { placeOf, showInPanel } from "../workspace/panel-links";
import { SymbolGroupStore } from "../workspace/symbol-groups-store";
import { forgetAccount } from "./forget-account";
import { bindingOf } from "./symbol-route";
import { isTradeableOn } from "./tradability";
import { TradeSourceStore } from "./trade-source-store";
import { resolvePanelTradeTarget, resolveTradeTarget, useGroupTradeTarget, useTradeTarget } from "./trade-target";
import { accountOfPanel, chooseTradeConnection } from "./which-account";

const mt = (id: string, change: Partial<Connection> = {}): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: id,
  state: "connected",
  enabled: true,
  local: true,
  ...change,
});
const bitget = mt("crypto-bitget", { platform: "crypto" });
const names = (...symbols: string[]) => new Set(symbols);

beforeEach(() => {
  localStorage.clear();
  for (const store of [SymbolGroupStore, TradeSourceStore]) store.rehydrate();
  BrokerStore.getState().resetBrokerAuswahl();
  clearCryptoCatalogue();
});

describe("whether a connection trades a symbol", () => {
  test("an incomplete list proves nothing", () => {
    const lists = { a: names("XAUUSD") };
    expect(isTradeableOn(mt("a"), " xauusd", lists)).toBe("ja");
    expect(isTradeableOn(mt("a"), "EURUSD", lists)).toBe("nein");
    setSymbolListComplete("a", false);
    expect(isTradeableOn(mt("a"), "EURUSD", lists)).toBe("unbekannt");
    expect(isTradeableOn(mt("b"), "EURUSD", lists)).toBe("unbekannt");
    expect(isTradeableOn(mt("a", { state: "reconnecting" }), "XAUUSD", lists)).toBe("unbekannt");
    setSymbolListComplete("a", true);
  });

  test("an exchange is asked through its pairs", () => {
    expect(isTradeableOn(bitget, "BTCUSD", {})).toBe("unbekannt");
    setCryptoCatalogue(["btcusdt"], null, "Bitget", false);
    expect(isTradeableOn(bitget, "BTCUSD", {})).toBe("ja");
    expect(isTradeableOn(bitget, "ETHUSD", {})).toBe("unbekannt");
    setCryptoCatalogue(["btcusdt"], [], "Bitget");
    expect(isTradeableOn(bitget, "ETHUSD", {})).toBe("nein");
  });
});

describe("the trade panel's connection", () => {
  const lists = { a: names("XAUUSD"), b: names("XAUUSD"), c: names("EURUSD") };
  const choose = (ids: string[], options: { bound?: string; target?: string; pending?: boolean } = {}) => {
    const connections = ids.map((id) => mt(id));
    const choice = chooseTradeConnection("XAUUSD", connections, lists, options.bound, options.pending, options.target);
    return choice.art === "eindeutig" ? choice.treffer.connectionId : choice.art;
  };
  test.each([
    ["the only one that lists it", ["a", "c"], {}, "a"],
    ["two list it", ["a", "b"], {}, "frage"],
    ["another can't be told yet", ["a", "new"], {}, "frage"],
    ["bound", ["a", "b"], { bound: "b" }, "b"],
    ["the target wins over the binding", ["a", "b"], { bound: "b", target: "a" }, "a"],
    ["never another one than the bound", ["a", "c"], { bound: "c" }, "frage"],
    ["lists still load", ["a"], { pending: true }, "unbekannt"],
    ["none has been asked", ["new"], {}, "unbekannt"],
    ["none lists it", ["c"], {}, "keine"],
  ])("%s", (_, ids, options, expected) => expect(choose(ids, options)).toBe(expected));
});

test.each([
  ["nobody", {}, null],
  ["the account chosen for the symbol", { boundId: "a" }, "a"],
  ["the last answer", { remembered: { XAUUSD: "a" } }, "a"],
  ["one whose list isn't there", { boundId: "new" }, null],
  ["a marked chart's account", { targetId: "a", isMarked: true, boundId: "new" }, "a"],
  ["an account, while a marked chart's isn't known", { isMarked: true, boundId: "a" }, null],
])("while lists load, a ticket goes to whom the user has named: %s", (_, named, expected) => {
  const nobody = { answeredId: undefined, targetId: undefined, awayId: undefined, boundId: undefined, heldId: null };
  const connections = [mt("a"), mt("b"), mt("new")];
  const symbolsByConnection = { a: names("XAUUSD"), b: names("XAUUSD") };
  const known = { symbol: "XAUUSD", connections, symbolsByConnection, isLoading: true, isMarked: false };
  expect(accountOfPanel({ ...nobody, remembered: {}, ...known, ...named }).connectionId).toBe(expected);
});

describe("a panel marked 'trade here'", () => {
  const open = (connections: Connection[], lists: Record<string, Set<string>>) =>
    BrokerStore.setState({ connections, symbolsByConnection: lists });
  const bind = (symbol: string, connectionId: string) =>
    BrokerStore.getState().setBinding(symbol, { connectionId, broker: connectionId, platform: "mt5" });

  test("trades on the connection that its symbol is bound to, or not at all", () => {
    open([mt("a"), mt("b")], { a: names("XAUUSD"), b: names("XAUUSD") });
    BrokerStore.setState({ activeBroker: mt("a"), symbolNameSet: names("XAUUSD") });
    expect(resolvePanelTradeTarget("chart-main")).toEqual({ target: null, blocked: false });
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    expect(resolveTradeTarget().target?.connectionId).toBe("a");
    bind("XAUUSD", "b");
    expect(resolveTradeTarget().target?.connectionId).toBe("b");
    open([mt("a"), mt("b", { state: "unavailable" })], { a: names("XAUUSD"), b: names("XAUUSD") });
    expect(resolveTradeTarget()).toEqual({ target: null, blocked: true });
  });

  test.each([
    ["its broker", "Nordwind Markets", "mt5", true],
    ["its label", "hauptkonto", "mt5", true],
    ["no broker yet", "MT5", "mt5", true],
    ["nobody", "", "", true],
    ["another broker", "Bergstein Invest", "mt5", false],
    ["another platform", "Nordwind Markets", "mt4", false],
  ])("is traded from while the binding names %s", (_, broker, platform, isMeant) => {
    const here = mt("mt5-1", { broker: "Nordwind Markets", label: "Hauptkonto" });
    open([here], { "mt5-1": names("XAUUSD") });
    BrokerStore.setState({ activeBroker: here, symbolNameSet: names("XAUUSD") });
    BrokerStore.getState().setBinding("XAUUSD", { connectionId: "mt5-1", broker, platform });
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    expect(resolveTradeTarget()).toMatchObject({ blocked: !isMeant });
  });

  test("blocks every order while the account chosen for it may list the symbol, also where nobody sees the chart", () => {
    const choose = (...listed: string[]) => open([mt("a"), mt("b")], { a: names("XAUUSD"), b: names(...listed) });
    bind("XAUUSD", "a");
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    TradeSourceStore.getState().setViewSourceOverride("chart-main", "b");
    choose("EURUSD");
    expect(resolveTradeTarget()).toEqual({ target: null, blocked: false });
    setSymbolListComplete("b", false);
    choose("EURUSD");
    expect(resolveTradeTarget()).toEqual({ target: null, blocked: true });
    setSymbolListComplete("b", true);
    choose("XAUUSD");
    expect(resolveTradeTarget().target?.connectionId).toBe("b");
  });

  test("blocks nothing once the user has removed its account, and the next one with that id isn't meant", () => {
    open([mt("a"), mt("b")], { a: names("XAUUSD"), b: names("XAUUSD") });
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    TradeSourceStore.getState().setViewSourceOverride("chart-main", "b");
    showInPanel("trade", "XAUUSD", { connectionId: "b", broker: "b", platform: "mt5" });
    saveTradeChoice("trade", "XAUUSD", "b");
    forgetAccount("b");
    expect(resolveTradeTarget()).toEqual({ target: null, blocked: false });
    expect(bindingOf("XAUUSD", { ...BrokerStore.getState(), place: placeOf("trade") })).toBeUndefined();
    expect(loadTradeChoices("trade")).toEqual({});
  });

  test("one blocked panel blocks all, unless the panel used last has a target", () => {
    open([mt("a")], { a: names("XAUUSD") });
    bind("XAUUSD", "a");
    const source = TradeSourceStore.getState();
    SymbolGroupStore.getState().setPanelGroup("chart-9", "none");
    source.setTradeHere("chart-9", true);
    source.setTradeHere("chart-main", true);
    expect(resolveTradeTarget().target?.connectionId).toBe("a");
    source.markActiveTradePanel("elsewhere");
    expect(resolveTradeTarget()).toEqual({ target: null, blocked: true });
  });

  test("a view is drawn again only when the target is another one", () => {
    open([mt("a")], { a: names("XAUUSD") });
    bind("XAUUSD", "a");
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    const render = vi.fn(() => [useTradeTarget(), useGroupTradeTarget("blue"), useGroupTradeTarget("red")]);
    const { result } = renderHook(render);
    const target = { connectionId: "a", broker: "a", platform: "mt5", local: true };
    expect(result.current).toEqual([target, target, null]);
    render.mockClear();
    act(() => {
      BrokerStore.getState().setSymbolsLoading(true);
      open([mt("a"), mt("b")], { a: names("XAUUSD") });
    });
    expect(render).not.toHaveBeenCalled();
    act(() => open([mt("b")], {}));
    expect(result.current).toEqual([null, null, null]);
  });
});

test("a symbol load that is never released stops counting after 20 s", () => {
  vi.useFakeTimers();
  const listener = vi.fn();
  const end = subscribeSymbolLoads(listener);
  const release = holdSymbolLoad();
  holdSymbolLoad();
  release();
  release();
  expect(anySymbolLoadPending()).toBe(true);
  vi.advanceTimersByTime(20_000);
  expect(anySymbolLoadPending()).toBe(false);
  expect(listener).toHaveBeenCalledTimes(2);
  end();
  vi.useRealTimers();
});
