import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeConnection, BridgeStatusSnapshot } from "../../../src/page-api/types";
import { type BrokerReason, BrokerStore } from "../accounts/broker-store";
import { forgetConnection, resetConnectionMemory } from "../accounts/connections";
import { placeholderSymbol } from "../accounts/symbols/read-symbols";
import { BROKER_CHOICES_KEY, choicesWithCopyOf, readBrokerChoice } from "../broker-choice";
import { installHost, pushChannel, serverOf } from "../test-host";
import { loadTradeChoices, saveTradeChoice } from "../trade-choices";
import { bindingOf } from "../trade-route/symbol-route";
import type { Connection } from "../types";
import { SymbolGroupStore } from "../workspace/symbol-groups-store";
import { keepBrokerChoice, startBrokerContext } from "./broker-context";
import { applyBrokerChoice, chooseActiveBroker } from "./choose-broker";
import { matchFavouritesOnBroker } from "./prefetch-history";

const connection = (id: string, state = "connected"): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: id.toUpperCase(),
  state,
  enabled: true,
  local: true,
});
const [a, b] = [connection("a"), connection("b")];
const gone = connection("gone", "unavailable");

test.each<[string, Connection[], Connection | null, string | null, BrokerReason, string]>([
  ["no connections", [], null, null, "wahl", "keine"],
  ["no preferred broker: the first connected one", [gone, b], null, null, "wahl", "wahl b"],
  ["the preferred broker, even if it is disconnected", [gone, b], null, "gone", "wahl", "wahl gone"],
  ["the preferred broker is missing: none, never another one", [b], a, "a", "wahl", "notnagel"],
  ["the trade panel's choice stays", [a, b], b, "a", "chart", "keine"],
  ["the trade panel no longer chooses: the preferred broker", [a, b], b, "a", "notnagel", "wahl a"],
])("active broker: %s", (_, list, cur, preferredId, grund, expected) => {
  const { typ, conn } = chooseActiveBroker({ list, cur, preferredId, grund });
  expect([typ, conn?.id].filter(Boolean).join(" ")).toBe(expected);
});

test("favourites are found under the broker's own names, without duplicates and at most ten", () => {
  const broker = ["EURUSD.m", "XAUUSD", "XAUUSD.pro", "US30_DEC26", "US30.c"].map(placeholderSymbol);
  const favourites = ["eurusd", "EURUSD", "xauusd", "BTC", "US30"];
  // US30_DEC26 is a future. Charts show US30.c, which is the market itself.
  expect(matchFavouritesOnBroker(favourites, broker)).toEqual(["EURUSD.m", "XAUUSD", "US30.c"]);
  const many = Array.from({ length: 12 }, (_, i) => `S${i}.`);
  expect(matchFavouritesOnBroker(many, many.map(placeholderSymbol))).toHaveLength(10);
});

const status = pushChannel<BridgeStatusSnapshot>();

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
});
afterEach(() => {
  BrokerStore.getState().resetBrokerAuswahl();
  resetConnectionMemory();
  vi.useRealTimers();
});

test("an automatic first choice isn't stored as the user's choice", () => {
  applyBrokerChoice({ typ: "wahl", conn: a }, BrokerStore.getState());
  const picked = { activeBroker: a, preferredBrokerId: null, activeBrokerGrund: "notnagel" };
  expect(BrokerStore.getState()).toMatchObject(picked);
  BrokerStore.getState().setActiveBroker(a);
  applyBrokerChoice({ typ: "notnagel", conn: null }, BrokerStore.getState());
  expect(BrokerStore.getState()).toMatchObject({ ...picked, activeBroker: null, preferredBrokerId: "a" });
});

test("each user's choices are restored, and a change of users doesn't change anybody's choices", () => {
  const stopA = keepBrokerChoice("user-a");
  BrokerStore.getState().setActiveBroker(a);
  BrokerStore.getState().setBinding("XAUUSD", { connectionId: "a", broker: "A", platform: "mt5" });
  stopA();
  BrokerStore.getState().resetBrokerAuswahl();
  const stopB = keepBrokerChoice("user-b");
  expect(BrokerStore.getState()).toMatchObject({ preferredBrokerId: null, bindings: {} });
  BrokerStore.getState().setActiveBrokerAuto(b);
  stopB();
  BrokerStore.getState().resetBrokerAuswahl();
  keepBrokerChoice("user-a")();
  expect(BrokerStore.getState()).toMatchObject({ preferredBrokerId: "a", bindings: { XAUUSD: { connectionId: "a" } } });
});

test("a choice that arrived from another computer isn't lost with the next choice", () => {
  const [ether, gold] = ["crypto-okx", "a"].map((connectionId) => ({ connectionId, broker: "", platform: "" }));
  const stop = keepBrokerChoice("user-a");
  const copy = JSON.stringify({ "user-a": { bindings: { ETHUSD: ether } } });
  localStorage.setItem(BROKER_CHOICES_KEY, choicesWithCopyOf("user-a", copy));
  if (gold) BrokerStore.getState().setBinding("XAUUSD", gold);
  expect(readBrokerChoice("user-a")?.bindings).toEqual({ ETHUSD: ether, XAUUSD: gold });
  BrokerStore.getState().clearBinding("XAUUSD");
  stop();
  expect(readBrokerChoice("user-a")?.bindings).toEqual({ ETHUSD: ether });
});

/** Installs a fake bridge program with the given accounts and the symbols of each. */
function installBridge(lists: Record<string, string[]>) {
  const connections = Object.keys(lists).map((id) => ({
    id,
    label: id,
    state: "connected",
    enabled: true,
    platform: "mt5",
  }));
  const symbols = vi.fn(async ({ connection_id }: Record<string, unknown>) => {
    const names = lists[connection_id as string] ?? [];
    return { ok: true as const, result: { symbols: names.map(placeholderSymbol) } };
  });
  installHost({ bridge: { getStatus: async () => ({ connections }), onStatus: status.on, symbols } });
  return { connections, symbols };
}

const { setGroupSymbol } = SymbolGroupStore.getState();
const settle = () => vi.advanceTimersByTimeAsync(1000);

test("a newly chosen broker changes the link groups to its own symbol names, not to those of the broker before", async () => {
  const bridge = installBridge({ a: ["XAUUSD", "EURUSD"], b: ["XAUUSD.m", "EURUSD.m", "US30.m"] });
  setGroupSymbol("blue", "XAUUSD");
  setGroupSymbol("red", "EURUSD");
  setGroupSymbol("green", "NOWHERE");
  const stop = startBrokerContext();
  await settle();
  const store = () => BrokerStore.getState();
  expect(store()).toMatchObject({ activeBroker: { id: "a" }, activeBrokerGrund: "notnagel", preferredBrokerId: null });
  expect([...(store().symbolsByConnection.b ?? [])]).toEqual(["XAUUSD.M", "EURUSD.M", "US30.M"]);

  store().setActiveBroker(store().connections[1] ?? null);
  expect(SymbolGroupStore.getState().groupSymbols).toMatchObject({
    blue: "XAUUSD.m",
    red: "EURUSD.m",
    green: "NOWHERE",
  });
  const boundIn = (place: string, symbol: string) => bindingOf(symbol, { ...store(), place })?.connectionId;
  expect([boundIn("blue", "XAUUSD.m"), boundIn("red", "EURUSD.m")]).toEqual(["b", "b"]);

  // Broker a doesn't list OTHER, so the group gets its first symbol. Broker b was chosen before, so it changes nothing
  // now.
  setGroupSymbol("blue", "OTHER");
  store().setActiveBroker(store().connections[0] ?? null);
  await settle();
  store().setActiveBroker(store().connections[1] ?? null);
  await settle();
  expect(SymbolGroupStore.getState().groupSymbols.blue).toBe("XAUUSD");
  stop();

  const calls = bridge.symbols.mock.calls.length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(bridge.symbols).toHaveBeenCalledTimes(calls);
});

test.each(["EURUSD", "EURUSD.m"])(
  "a newly chosen broker with %s doesn't replace the account that the user chose in an order ticket of another group",
  async (name) => {
    installBridge({ a: ["EURUSD"], b: [name] });
    setGroupSymbol("red", "EURUSD");
    SymbolGroupStore.getState().setPanelGroup("trade-2", "red");
    const stop = startBrokerContext();
    await settle();
    saveTradeChoice("trade-2", "EURUSD", "a");
    BrokerStore.getState().setActiveBroker(BrokerStore.getState().connections[1] ?? null);
    expect(loadTradeChoices("trade-2")).toEqual({ EURUSD: "a" });
    expect(SymbolGroupStore.getState().groupSymbols.red).toBe("EURUSD");
    stop();
  },
);

test("a symbol list that doesn't arrive is reported as missing after a while, and requested until it arrives", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { symbols } = installBridge({ a: [] });
  const stop = startBrokerContext();
  await settle();
  expect(BrokerStore.getState()).toMatchObject({ symbolsLoading: true, symbolsError: null });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(BrokerStore.getState()).toMatchObject({ symbolsLoading: false, symbolsError: "no_symbols" });
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(symbols.mock.calls.length).toBeLessThan(25);
  symbols.mockResolvedValue({ ok: true, result: { symbols: [placeholderSymbol("LATE")] } });
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(BrokerStore.getState()).toMatchObject({ symbols: [{ name: "LATE" }], symbolsError: null });
  stop();
});

test("after a lost connection is back, its symbol list is loaded again", async () => {
  const { connections, symbols } = installBridge({ a: ["XAUUSD"] });
  const stop = startBrokerContext();
  await settle();
  Object.assign(connections[0] ?? {}, { state: "reconnecting" });
  await vi.advanceTimersByTimeAsync(5000);
  expect(BrokerStore.getState()).toMatchObject({ symbols: [], symbolsError: "not_connected" });
  Object.assign(connections[0] ?? {}, { state: "connected" });
  symbols.mockResolvedValue({ ok: true, result: { symbols: [placeholderSymbol("NEW")] } });
  await vi.advanceTimersByTimeAsync(5000);
  expect(BrokerStore.getState()).toMatchObject({ symbols: [{ name: "NEW" }], symbolsLoading: false });
  expect([...(BrokerStore.getState().symbolsByConnection.a ?? [])]).toEqual(["NEW"]);
  expect(symbols).toHaveBeenCalledTimes(2);
  stop();
});

test("an account that the bridge program has just connected appears at once, not with the next poll", async () => {
  const connections: BridgeConnection[] = [];
  installHost({ bridge: { getStatus: async () => ({ connections }), onStatus: status.on } });
  const stop = startBrokerContext();
  await vi.advanceTimersByTimeAsync(0);
  connections.push({ ...a });
  status.send({ connections });
  await vi.advanceTimersByTimeAsync(200);
  expect(BrokerStore.getState().activeBroker?.id).toBe("a");
  stop();
  expect(status.listeners).toBe(0);
});

test("the first automatic choice waits a moment for a local account", async () => {
  const connections: BridgeConnection[] = [];
  const entry = { connectionId: "far", platform: "mt5", broker: "Far", status: "connected" };
  const api = serverOf({ "/api/bridge/data": () => ({ connections: [entry] }) });
  installHost({ api, bridge: { getStatus: async () => ({ connections }), onStatus: status.on } });
  const stop = startBrokerContext();
  await vi.advanceTimersByTimeAsync(2000);
  expect(BrokerStore.getState()).toMatchObject({ connections: [{ id: "far" }], activeBroker: null });
  await vi.advanceTimersByTimeAsync(1500);
  expect(BrokerStore.getState().activeBroker?.id).toBe("far");
  stop();
});

test("after the user has removed the chosen account, another one is chosen", async () => {
  const connections: BridgeConnection[] = [{ ...a }, { ...b }];
  installHost({ bridge: { getStatus: async () => ({ connections }), onStatus: status.on } });
  const stop = startBrokerContext();
  await vi.advanceTimersByTimeAsync(0);
  BrokerStore.getState().setActiveBroker(b);
  connections.pop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(BrokerStore.getState().activeBroker).toBeNull();
  forgetConnection("b");
  await vi.advanceTimersByTimeAsync(5000);
  expect(BrokerStore.getState()).toMatchObject({ activeBroker: { id: "a" }, preferredBrokerId: null });
  stop();
});
