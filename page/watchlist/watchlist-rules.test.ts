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
])("rows for the favourite %s and the AI trader's symbol %s", (favourite, ai, expected) => {
  const rows = watchRows([favourite], [ai, ai], () => null);
  expect(rows.map(({ symbol, isAiOnly }) => `${symbol} ${isAiOnly ? "ai" : "own"}`)).toEqual(expected);
});

test("the right account provides the price of a row, and the price for an alert", () => {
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
  // This account's GOLD is a share of a mining company, not the metal.
  const share = { ...placeholderSymbol("GOLD"), path: "Stocks\\US" };
  const withShare = { ...listOf("b"), symbols: [share, placeholderSymbol("XAUUSD.x")] };
  expect(of("XAUUSD", { lists: [withShare] })).toBe("b XAUUSD.x");
  // One lot of EURUSDm or GOLDmicro is smaller than the user expects, so the normal symbols are used.
  const smaller = listOf("b", "EURUSDm", "EURUSD", "GOLDmicro", "GOLD");
  expect(["EURUSD.pro", "XAUUSD"].map((symbol) => of(symbol, { lists: [smaller] }))).toEqual(["b EURUSD", "b GOLD"]);
  // Another pair with the same first currency, such as CHF/SGD, doesn't match.
  expect(["CHF/JPY", "CHFJPY", "CHF/SEK"].map((symbol) => of(symbol))).toEqual(["a CHF/JPY.m", "a CHF/JPY.m", null]);
  // The account chosen for this symbol doesn't list it, and another account's price must not be shown instead.
  expect(of("USDJPY")).toBeNull();
  expect(of("BTCUSD")).toBe("b BTCUSD");
  const onExchange = { BTCUSD: boundTo("crypto-bitget", "crypto") };
  expect(of("BTCUSD", { bindings: onExchange })).toBe("crypto-bitget BTCUSD");
  expect(of("TONUSD")).toBe("crypto-bitget TONUSD");
  expect(of("ETHUSD")).toBeNull();
  expect(of("TONUSD", { connections: [a, b, { ...exchange, state: "unavailable" }] })).toBeNull();

  // Any account with the symbol can watch an alert, but the active account comes first.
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
  // Only OKX lists this pair, and the terminal gets no prices from there.
  setCryptoCatalogue(["WIFUSDT"], [], "okx");
  const okx = connection("crypto-okx", "crypto");
  expect(watcherOf("WIFUSD", { active: okx, activeNames: new Set(["WIFUSD"]) })).toBeUndefined();
});

test("a price stays until it is old, and is removed only if there is still no new one", () => {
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

test("a click stores the account for both names of the symbol before the panels change", () => {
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

test("a click doesn't replace the account chosen for a symbol, even if that account is disconnected", () => {
  const bindings = { BTCUSD: boundTo("crypto-bitget", "crypto") };
  BrokerStore.setState({ connections: [connection("a")], bindings });
  openRow(
    { symbol: "BTCUSD", account: { ...boundTo("a"), name: "BTCUSD.m" }, isAiOnly: false, isWatchedByAi: false },
    "red",
  );
  expect([BrokerStore.getState().bindings, SymbolGroupStore.getState().groupSymbols.red]).toEqual([bindings, "BTCUSD"]);
});

test("the trade panel opens with the account's own name for the symbol", () => {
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

test("the AI trader's positions and limit orders for a symbol are summed up in one mark", () => {
  const trade = (id: string, symbol: string, richtung: "long" | "short") => ({ id, symbol, richtung });
  const stand = {
    positionen: [trade("1", "XAUUSD", "long"), trade("2", "BTCUSD", "long"), trade("3", "BTCUSD", "short")],
    limits: [trade("4", "XAUUSD", "short"), trade("5", "EURUSD", "short"), null as never],
  };
  const kinds = ["XAUUSD.pro", "BTCUSD", "EURUSD", "US30"].map((symbol) => aiTradesOf(symbol, stand).kind);
  expect(kinds).toEqual(["long", "mixed", "limit", "none"]);
});
