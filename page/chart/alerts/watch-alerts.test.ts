import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Tick } from "../../../src/page-api/types";
import { BrokerStore } from "../../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import { installHost, pushChannel } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { onEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { setLanguage } from "../../texts";
import { toast } from "../../ui";
import { AlertsStore } from "./alerts-store";
import { watchPriceAlerts } from "./watch-alerts";

const quotes = vi.hoisted(() => ({ answer: [] as unknown[] }));
vi.mock(import("../../feeds/rest/quotes"), async (original) => ({
  ...(await original()),
  fetchQuotesBatch: async () => quotes.answer as never,
}));

const ticks = pushChannel<Tick>();
const subscribeTicks = vi.fn(async () => ({ ok: true }) as never);
const showWindow = vi.fn(async () => true as const);
let shown: string[];
let press: () => void;
let permission: NotificationPermission;
let stop = () => {};

const account = (id: string, platform = "mt5") =>
  ({ id, platform, broker: id, state: "connected", enabled: true }) as unknown as Connection;
const names = (...symbols: string[]) => symbols.map((name) => ({ name }) as never);
/** Sends a quote whose bid and ask are around this price. */
const price = (middle: number, more: Partial<Tick> = {}) =>
  ticks.send({ connection_id: "a", symbol: "XAUUSD", bid: middle - 0.5, ask: middle + 0.5, time: 1, ...more });
const waiting = () => AlertsStore.getState().alerts.filter(({ active }) => active).length;

beforeEach(() => {
  vi.useFakeTimers();
  shown = [];
  permission = "granted";
  vi.stubGlobal(
    "Notification",
    class {
      static get permission() {
        return permission;
      }
      static requestPermission = async () => "granted";
      constructor(title: string, { body }: { body: string }) {
        shown.push(`${title} | ${body}`);
      }
      set onclick(handler: () => void) {
        press = handler;
      }
    },
  );
  installHost({ bridge: { subscribeTicks, onTick: ticks.on }, window: { show: showWindow } });
  AlertsStore.setState({ alerts: [] });
  BrokerStore.getState().setActiveBroker(account("a"));
  BrokerStore.getState().setSymbols(names("XAUUSD"));
  stop = watchPriceAlerts();
});
afterEach(async () => {
  stop();
  for (const { id } of toast.list()) toast.dismiss(id);
  await setLanguage("de");
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each<[string, "above" | "below", number[], number]>([
  ["is reached from below", "above", [1999, 2000], 1],
  ["is reached from above", "below", [2001, 2000], 1],
  ["is skipped by a jump of the price", "above", [1990, 2050], 1],
  ["is crossed in the other direction", "above", [2010, 1990], 0],
  ["was already passed at the first price", "above", [2010, 2020], 0],
  ["is crossed several times", "above", [1999, 2001, 1999, 2001], 1],
])("an alert fires at most once, and only in its direction: the alert %s", async (_, direction, prices, times) => {
  AlertsStore.getState().addAlert("XAUUSD", 2000, direction);
  for (const each of prices) price(each);
  await vi.advanceTimersByTimeAsync(0);
  expect([shown.length, waiting()]).toEqual([times, 1 - times]);
});

test("no alert fires on an incomplete quote, or on prices of another account or symbol", async () => {
  AlertsStore.getState().addAlert("XAUUSD", 1500, "below");
  price(2000);
  price(2000, { ask: 0 });
  price(1000, { connection_id: "b" });
  price(1000, { symbol: "XAUUSD.m" });
  await vi.advanceTimersByTimeAsync(0);
  expect(waiting()).toBe(1);
});

test("no alert fires when the account changes and the new account has slightly different prices", async () => {
  const { addAlert } = AlertsStore.getState();
  addAlert("XAUUSD", 2000, "above");
  addAlert("XAUUSD", 2000, "below");
  for (const [id, bid] of [
    ["a", 1999.6],
    ["b", 2000.6],
    ["a", 1999.6],
  ] as const) {
    BrokerStore.getState().setActiveBroker(account(id));
    BrokerStore.getState().setSymbols(names("XAUUSD"));
    price(bid, { connection_id: id });
  }
  await vi.advanceTimersByTimeAsync(0);
  expect([shown, waiting()]).toEqual([[], 2]);
});

test("the notification uses the current language, and asks for permission if the user hasn't decided yet", async () => {
  permission = "default";
  const { addAlert } = AlertsStore.getState();
  addAlert("XAUUSD", 2000, "above");
  addAlert("XAUUSD", 2001, "above");
  price(1990);
  await setLanguage("en");
  price(2000.25);
  await setLanguage("de");
  price(2001);
  await vi.advanceTimersByTimeAsync(0);
  expect(shown).toEqual([
    "XAUUSD — price alert | Price crossed above 2000.00 (now 2000.25).",
    "XAUUSD — Preis-Alert | Preis hat 2001.00 nach oben gekreuzt (aktuell 2001.00).",
  ]);
  permission = "denied";
  addAlert("XAUUSD", 1995, "below");
  price(1990);
  await vi.advanceTimersByTimeAsync(0);
  expect([shown.length, waiting()]).toEqual([2, 0]);
});

test("a click on the notification opens the chart, and there is always a message in the window too", async () => {
  permission = "denied";
  AlertsStore.getState().addAlert("XAUUSD", 2000, "above");
  price(1990);
  vi.setSystemTime(new Date(2026, 8, 16, 14, 2));
  price(2010);
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  expect(toast.list()).toMatchObject([
    { title: "XAUUSD — Preis-Alert · 16.09., 14:02", text: "Preis hat 2000.00 nach oben gekreuzt (aktuell 2010.00)." },
  ]);

  permission = "granted";
  AlertsStore.getState().addAlert("XAUUSD", 2020, "above");
  price(2030);
  await vi.advanceTimersByTimeAsync(0);
  expect(toast.list()).toMatchObject([
    {
      title: expect.stringContaining("17.09., 14:02"),
      text: expect.stringMatching(/2020.00.*\n\n.*16.09., 14:02\n.*2000.00/),
    },
  ]);
  SymbolGroupStore.getState().setGroupSymbol("blue", "EURUSD");
  const open = vi.fn();
  const leave = onEvent("brantel:open-panel", open);
  press();
  leave();
  expect(showWindow).toHaveBeenCalledOnce();
  expect(open).toHaveBeenCalledWith({ id: "chart", symbol: "XAUUSD" });
  expect(SymbolGroupStore.getState().groupSymbols.blue).toBe("XAUUSD");
});

test("alerts use the live prices of the active account, or request prices if it is an exchange", async () => {
  AlertsStore.getState().addAlert("BTCUSD", 60_000, "above");
  expect(subscribeTicks).not.toHaveBeenCalledWith(expect.objectContaining({ symbols: ["BTCUSD"] }));
  AlertsStore.getState().addAlert("XAUUSD", 2000, "above");
  const followed = { connection_id: "a", priority: "watch", subscriber: "alerts" };
  expect(subscribeTicks).toHaveBeenLastCalledWith({ ...followed, symbols: ["XAUUSD"] });

  const quote = (bid: number, source: string) => [{ symbol: "BTCUSD", bid, ask: bid, source }];
  quotes.answer = quote(59_000, "bitget");
  BrokerStore.getState().setActiveBroker(account("crypto-bitget", "crypto"));
  BrokerStore.getState().setSymbols(names("BTCUSD"));
  expect(subscribeTicks).toHaveBeenLastCalledWith({ ...followed, symbols: [] });
  await vi.advanceTimersByTimeAsync(0);
  quotes.answer = quote(70_000, "sample");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(shown).toEqual([]);
  quotes.answer = quote(60_500, "bitget");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(shown).toHaveLength(1);
});

test("a coin's alert also fires while the server can't reach the exchange, because prices are public", async () => {
  const exchange = account("crypto-bitget", "crypto");
  setCryptoCatalogue(["PEPEUSDT"], [], "bitget");
  BrokerStore.getState().setConnections([exchange]);
  AlertsStore.getState().addAlert("PEPEUSD", 0.00001, "above");
  const quote = (bid: number) => [{ symbol: "PEPEUSD", bid, ask: bid, source: "bitget" }];
  quotes.answer = quote(0.000009);
  await vi.advanceTimersByTimeAsync(10_000);
  BrokerStore.getState().setConnections([{ ...exchange, state: "connecting" }]);
  quotes.answer = quote(0.000011);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(shown).toHaveLength(1);
  BrokerStore.getState().setConnections([]);
  clearCryptoCatalogue();
});

test("if the active account lacks a symbol, another account's prices are used, under that account's name", async () => {
  const list = (name: string) => ({ symbols: names(name), truncated: false, error: null });
  BrokerStore.getState().setConnections([account("a"), account("b")]);
  SymbolListsStore.setState({
    lists: new Map([
      ["a", list("JP225")],
      ["b", list("XAUUSD.m")],
    ]),
  });
  AlertsStore.getState().addAlert("JP225", 39_000, "above");
  AlertsStore.getState().addAlert("XAUUSD", 2000, "above");
  price(38_990, { symbol: "JP225" });
  BrokerStore.getState().setActiveBroker(account("b"));
  BrokerStore.getState().setSymbols(names("XAUUSD.m"));
  price(39_010, { symbol: "JP225" });
  price(1990, { connection_id: "b", symbol: "XAUUSD.m" });
  price(2010, { connection_id: "b", symbol: "XAUUSD.m" });
  await vi.advanceTimersByTimeAsync(0);
  expect(shown.map((text) => text.split(" ")[0])).toEqual(["JP225", "XAUUSD"]);
});
