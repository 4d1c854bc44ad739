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
  test("an incomplete symbol list doesn't prove that the account lacks a symbol", () => {
    const lists = { a: names("XAUUSD") };
    expect(isTradeableOn(mt("a"), " xauusd", lists)).toBe("ja");
    expect(isTradeableOn(mt("a"), "EURUSD", lists)).toBe("nein");
    setSymbolListComplete("a", false);
    expect(isTradeableOn(mt("a"), "EURUSD", lists)).toBe("unbekannt");
    expect(isTradeableOn(mt("b"), "EURUSD", lists)).toBe("unbekannt");
    expect(isTradeableOn(mt("a", { state: "reconnecting" }), "XAUUSD", lists)).toBe("unbekannt");
    setSymbolListComplete("a", true);
  });

  test("an exchange trades the symbols of its pairs", () => {
    expect(isTradeableOn(bitget, "BTCUSD", {})).toBe("unbekannt");
    setCryptoCatalogue(["btcusdt"], null, "Bitget", false);
    expect(isTradeableOn(bitget, "BTCUSD", {})).toBe("ja");
    expect(isTradeableOn(bitget, "ETHUSD", {})).toBe("unbekannt");
    setCryptoCatalogue(["btcusdt"], [], "Bitget");
    expect(isTradeableOn(bitget, "ETHUSD", {})).toBe("nein");
  });
});

describe("the trade panel's account for a symbol", () => {
  const lists = { a: names("XAUUSD"), b: names("XAUUSD"), c: names("EURUSD") };
  const choose = (ids: string[], options: { bound?: string; target?: string; pending?: boolean } = {}) => {
    const connections = ids.map((id) => mt(id));
    const choice = chooseTradeConnection("XAUUSD", connections, lists, options.bound, options.pending, options.target);
    return choice.art === "eindeutig" ? choice.treffer.connectionId : choice.art;
  };
  test.each([
    ["is the only account that lists the symbol", ["a", "c"], {}, "a"],
    ["must be chosen by the user if two accounts list the symbol", ["a", "b"], {}, "frage"],
    ["must be chosen by the user while another account's list is unknown", ["a", "new"], {}, "frage"],
    ["is the account that the user chose for the symbol", ["a", "b"], { bound: "b" }, "b"],
    [
      "is the account of a chart marked 'trade here', whatever was chosen for the symbol",
      ["a", "b"],
      { bound: "b", target: "a" },
      "a",
    ],
    ["must be chosen by the user if the chosen account lacks the symbol", ["a", "c"], { bound: "c" }, "frage"],
    ["is unknown while symbol lists are loading", ["a"], { pending: true }, "unbekannt"],
    ["is unknown before any symbol list has arrived", ["new"], {}, "unbekannt"],
    ["doesn't exist if no account lists the symbol", ["c"], {}, "keine"],
  ])("%s", (_, ids, options, expected) => expect(choose(ids, options)).toBe(expected));
});

test.each([
  ["no account, because none was chosen", {}, null],
  ["the account chosen for the symbol", { boundId: "a" }, "a"],
  ["the account of the user's last answer", { remembered: { XAUUSD: "a" } }, "a"],
  ["no account, because the chosen account's list is missing", { boundId: "new" }, null],
  ["the account of a chart marked 'trade here'", { targetId: "a", isMarked: true, boundId: "new" }, "a"],
  ["no account, because the account of a marked chart isn't known", { isMarked: true, boundId: "a" }, null],
])("while symbol lists load, a ticket uses only an account that the user has chosen: %s", (_, named, expected) => {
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

  test("trades on the account chosen for its symbol, and blocks orders while that account is unavailable", () => {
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
    ["the account's broker", "Nordwind Markets", "mt5", true],
    ["the account's label", "hauptkonto", "mt5", true],
    ["no broker's name yet", "MT5", "mt5", true],
    ["no broker or platform", "", "", true],
    ["another broker", "Bergstein Invest", "mt5", false],
    ["another platform", "Nordwind Markets", "mt4", false],
  ])("trades only on an account that fits the stored choice, which has %s", (_, broker, platform, isMeant) => {
    const here = mt("mt5-1", { broker: "Nordwind Markets", label: "Hauptkonto" });
    open([here], { "mt5-1": names("XAUUSD") });
    BrokerStore.setState({ activeBroker: here, symbolNameSet: names("XAUUSD") });
    BrokerStore.getState().setBinding("XAUUSD", { connectionId: "mt5-1", broker, platform });
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    expect(resolveTradeTarget()).toMatchObject({ blocked: !isMeant });
  });

  test("blocks all orders while it isn't known whether the account chosen for the panel lists the symbol", () => {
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

  test("blocks nothing after its account was removed, and a new account with the same id gets no old choices", () => {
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

  test("blocks the orders of all panels if its account is missing, unless the last used panel has an account", () => {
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

  test("renders other views again only if the account for orders has changed", () => {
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

test("a symbol list that never finishes loading counts as loading for only 20 s", () => {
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
