import { expect, test, vi } from "vitest";
import type { BrokerSymbolList } from "../feeds/chart-data/broker-symbols";
import { alertAccountOf, type KnownAccounts, priceAccountOf } from "../feeds/price-account";
import { BrokerStore } from "../state/accounts/broker-store";
import { setCryptoCatalogue } from "../state/accounts/symbols/crypto-catalogue";
import { placeholderSymbol } from "../state/accounts/symbols/read-symbols";
import { bindingOf } from "../state/trade-route/symbol-route";
import type { Connection } from "../state/types";
import { onEvent } from "../state/window-events";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { aiTradesOf } from "./ai-trades";
import { openRow, openRowInTrade } from "./open-row";
import { dayChange, type FiguresBySymbol, NO_FIGURES, withAges, withQuotes } from "./row-figures";
import { watchRows } from "./watch-rows";

const connection = (id: string, platform = "mt5") =>
  ({ id, platform, label: id, broker: id, state: "connected", enabled: true, local: true }) satisfies Connection;
const listOf = (connectionId: string, ...names: string[]): BrokerSymbolList => ({
  connectionId,
  broker: connectionId,
  platform: "mt5",
  state: "connected",
  symbols: names.map(placeholderSymbol),
  complete: true,
});
const boundTo = (id: string, platform = "mt5") => ({ connectionId: id, broker: id, platform });

test.each([
  ["EURUSD.PRO", "EURUSD", ["EURUSD.PRO own"]],
  ["EURUSD", "EURUSD.PRO", ["EURUSD own"]],
  ["XAUEUR", "XAUUSD", ["XAUEUR own", "XAUUSD ai"]],
  ["XAUUSD", "BTCUSD", ["XAUUSD own", "BTCUSD ai"]],
])("favourite %s, AI symbol %s", (favourite, ai, expected) => {
  const rows = watchRows([favourite], [ai, ai], () => null);
  expect(rows.map(({ symbol, isAiOnly }) => `${symbol} ${isAiOnly ? "ai" : "own"}`)).toEqual(expected);
});

test("the account that prices a row", () => {
  setCryptoCatalogue(["BTCUSDT", "TONUSDT"], [], "bitget");
  const [a, b, exchange] = [connection("a"), connection("b"), connection("crypto-bitget", "crypto")];
  const known: KnownAccounts = {
    connections: [a, b, exchange],
    active: b,
    activeNames: new Set(),
    bindings: { GBPUSD: boundTo("a"), USDJPY: boundTo("a"), ETHUSD: boundTo("gone", "crypto") },
    lists: [
      listOf("a", "EURUSD.m", "GBPUSD.m", "US500", "CHF/SGD.m", "CHF/JPY.m"),
      listOf("b", "EURUSD", "GBPUSD", "USDJPY", "BTCUSD"),
    ],
  };
  const of = (symbol: string, more: Partial<KnownAccounts> = {}) => {
    const account = priceAccountOf(symbol, { ...known, ...more });
    return account && `${account.connectionId} ${account.name}`;
  };
  expect(of("EURUSD")).toBe("b EURUSD");
  expect(of("EURUSD", { active: a })).toBe("a EURUSD.m");
  expect(of("GBPUSD")).toBe("a GBPUSD.m");
  expect(of("SPX500")).toBe("a US500");
  // That one is a gold mine.
  const share = { ...placeholderSymbol("GOLD"), path: "Stocks\\US" };
  const withShare = { ...listOf("b"), symbols: [share, placeholderSymbol("XAUUSD.x")] };
  expect(of("XAUUSD", { lists: [withShare] })).toBe("b XAUUSD.x");
  // Nor is one lot of these what the trader knows by the name.
  const smaller = listOf("b", "EURUSDm", "EURUSD", "GOLDmicro", "GOLD");
  expect(["EURUSD.pro", "XAUUSD"].map((symbol) => of(symbol, { lists: [smaller] }))).toEqual(["b EURUSD", "b GOLD"]);
  // Not the first pair of the same currency.
  expect(["CHF/JPY", "CHFJPY", "CHF/SEK"].map((symbol) => of(symbol))).toEqual(["a CHF/JPY.m", "a CHF/JPY.m", null]);
  // Its own account doesn't list it, and no other one's price may stand in.
  expect(of("USDJPY")).toBeNull();
  expect(of("BTCUSD")).toBe("b BTCUSD");
  const onExchange = { BTCUSD: boundTo("crypto-bitget", "crypto") };
  expect(of("BTCUSD", { bindings: onExchange })).toBe("crypto-bitget BTCUSD");
  expect(of("TONUSD")).toBe("crypto-bitget TONUSD");
  expect(of("ETHUSD")).toBeNull();
  expect(of("TONUSD", { connections: [a, b, { ...exchange, state: "unavailable" }] })).toBeNull();

  // An alert is watched by whoever can, the active account first.
  const watcherOf = (symbol: string, more: Partial<KnownAccounts> = {}) =>
    alertAccountOf(symbol, { ...known, ...more })?.connectionId;
  expect(["GBPUSD", "USDJPY", "US500", "TONUSD"].map((symbol) => watcherOf(symbol))).toEqual([
    "b",
    "b",
    "a",
    "crypto-bitget",
  ]);
  expect(watcherOf("BTCUSD", { active: exchange, activeNames: new Set(["BTCUSD"]) })).toBe("crypto-bitget");
  expect(watcherOf("JP225")).toBeUndefined();
  // Listed at another exchange, whose prices nobody gets.
  setCryptoCatalogue(["WIFUSDT"], [], "okx");
  const okx = connection("crypto-okx", "crypto");
  expect(watcherOf("WIFUSD", { active: okx, activeNames: new Set(["WIFUSD"]) })).toBeUndefined();
});

test("a price gets old, and goes only when nobody has one for long", () => {
  const quote = { symbol: "A", bid: 11, ask: 12, source: "bitget", at: 1000 } as const;
  const miss = { ...quote, bid: 5, source: "sample", at: 9000 } as const;
  const at = (rows: FiguresBySymbol) => rows.get("A");
  let rows = withQuotes(new Map([["A", { ...NO_FIGURES, open: { price: 10, from: "x" } }]]), [quote]);
  expect(dayChange(at(rows) ?? NO_FIGURES)).toBeCloseTo(10);
  rows = withQuotes(rows, [miss]);
  expect(at(rows)).toMatchObject({ bid: 11, source: "bitget", at: 1000 });
  expect(withAges(rows, 21_000)).toBe(rows);
  rows = withAges(rows, 21_001);
  expect(at(rows)).toMatchObject({ bid: 11, isOld: true });
  rows = withQuotes(rows, [miss]);
  expect(at(rows)).toMatchObject({ bid: 0, source: "none", at: 1000 });
  rows = withQuotes(rows, [{ ...quote, source: "broker", at: 30_000 }]);
  expect(at(withAges(rows, 60_000))?.isOld).toBe(false);
  expect(at(withAges(rows, 60_001))?.isOld).toBe(true);
});

const boundIn = (place: string, symbol: string) =>
  bindingOf(symbol, { ...BrokerStore.getState(), place })?.connectionId;

test("a click binds the account's name and the row's own before the panels hear of it", () => {
  BrokerStore.setState({ connections: [connection("a")], bindings: {} });
  const boundThen = vi.fn();
  const stop = SymbolGroupStore.subscribe(({ groupSymbols }) =>
    boundThen(groupSymbols.red, boundIn("red", groupSymbols.red)),
  );
  const row = {
    symbol: "GBPUSD",
    account: { ...boundTo("a"), name: "GBPUSD.m" },
    isAiOnly: false,
    isWatchedByAi: false,
  };
  openRow(row, "none");
  expect(BrokerStore.getState().bindings).toEqual({});
  openRow(row, "red");
  stop();
  expect(boundThen.mock.calls).toEqual([["GBPUSD.m", "a"]]);
  expect(["GBPUSD", "GBPUSD.m"].map((symbol) => boundIn("red", symbol))).toEqual(["a", "a"]);
  expect(boundIn("green", "GBPUSD")).toBeUndefined();
});

test("a click never takes a symbol away from the account that trades it, though that one is away", () => {
  const bindings = { BTCUSD: boundTo("crypto-bitget", "crypto") };
  BrokerStore.setState({ connections: [connection("a")], bindings });
  openRow(
    { symbol: "BTCUSD", account: { ...boundTo("a"), name: "BTCUSD.m" }, isAiOnly: false, isWatchedByAi: false },
    "red",
  );
  expect([BrokerStore.getState().bindings, SymbolGroupStore.getState().groupSymbols.red]).toEqual([bindings, "BTCUSD"]);
});

test("the trade panel is opened for what the account that trades the symbol calls it", () => {
  const open = vi.fn();
  const end = onEvent("brantel:open-panel", open);
  BrokerStore.setState({ connections: [connection("a")], bindings: {} });
  openRowInTrade({
    symbol: "GBPUSD",
    account: { ...boundTo("a"), name: "GBPUSD.m" },
    isAiOnly: false,
    isWatchedByAi: false,
  });
  end();
  expect(open).toHaveBeenCalledWith({ id: "trade", symbol: "GBPUSD.m", account: boundTo("a") });
});

test("what the AI trader holds of a symbol", () => {
  const trade = (id: string, symbol: string, richtung: "long" | "short") => ({ id, symbol, richtung });
  const stand = {
    positionen: [trade("1", "XAUUSD", "long"), trade("2", "BTCUSD", "long"), trade("3", "BTCUSD", "short")],
    limits: [trade("4", "XAUUSD", "short"), trade("5", "EURUSD", "short"), null as never],
  };
  const kinds = ["XAUUSD.pro", "BTCUSD", "EURUSD", "US30"].map((symbol) => aiTradesOf(symbol, stand).kind);
  expect(kinds).toEqual(["long", "mixed", "limit", "none"]);
});
