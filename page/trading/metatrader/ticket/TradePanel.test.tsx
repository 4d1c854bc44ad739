import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type {
  BridgeCallResult,
  BridgeLifecycleState,
  BridgePositionsEvent,
  MtTradeCommand,
  Tick,
} from "../../../../src/page-api/types";
import { priceCheck } from "../../../../standins/bridge/price-check";
import type { ChartOverlayProps } from "../../../chart/contract";
import { createExchangeRecord } from "../../../chart/exchange-record";
import { BrokerSymbolListsStore } from "../../../feeds/chart-data/broker-symbol-lists-store";
import { priceAccountOf } from "../../../feeds/price-account";
import { knownAccounts } from "../../../feeds/use-known-accounts";
import { ServerAccountsStore } from "../../../state/accounts/accounts-known";
import { setBridgeDataEnabled } from "../../../state/accounts/bridge-data";
import { setRelayedTickConnections } from "../../../state/accounts/bridge-pushes";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { bindingForConnection } from "../../../state/accounts/connection-rules";
import { treatAsOtherAccount } from "../../../state/accounts/identity";
import { placeholderSymbol } from "../../../state/accounts/symbols/read-symbols";
import { holdSymbolLoad, setSymbolListComplete } from "../../../state/accounts/symbols/symbol-list-status";
import type { ServerTicks } from "../../../state/server/bridge-routes";
import { SettingsStore, type TradeMode } from "../../../state/settings-store";
import { installHost, later, pushChannel } from "../../../state/test-host";
import { saveTradeChoice } from "../../../state/trade-choices";
import { forgetAccount } from "../../../state/trade-route/forget-account";
import { forgetPanel } from "../../../state/trade-route/forget-panel";
import { QuickOrderStore } from "../../../state/trade-route/quick-order";
import { TradeSourceStore } from "../../../state/trade-route/trade-source-store";
import type { BrokerSymbol, Connection } from "../../../state/types";
import { sendEvent } from "../../../state/window-events";
import { showInPanel } from "../../../state/workspace/panel-links";
import { SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";
import { notePanelUsed } from "../../../state/workspace/used-panels";
import { guardPresses, toast } from "../../../ui";
import { openRow } from "../../../watchlist/open-row";
import { watchRows } from "../../../watchlist/watch-rows";
import { OrderLines } from "../../chart-lines/metatrader/OrderLines";
import { CommandsStore } from "../../commands/running-commands";
import { TradePanel } from "../../TradePanel";
import { OpenCommandsStore } from "../sending/open-commands";
import { createOrderPrices } from "./order-prices";
import { changeTicketForm, TicketFormsStore, ticketFormOf } from "./ticket-forms";

const account = (id: string): Connection => ({
  id,
  platform: "mt5",
  label: id,
  broker: `Broker ${id}`,
  state: "connected",
  enabled: true,
  local: true,
});

const DONE: BridgeCallResult = { ok: true, result: { success: true, message: "Ausgeführt" } };

const UNCLEAR = "Buy 0.10 EURUSD · Broker A: Timeout — keine Bestätigung, bitte Position prüfen";

const orders: MtTradeCommand[] = [];
const ticks = pushChannel<Tick>();
const positions = pushChannel<BridgePositionsEvent>();
const rules: Record<string, Partial<BrokerSymbol>> = {};
const balances: Record<string, number> = {};
/** The margin for one lot. Null if the account doesn't report it. */
let margin: number | null;
let currency: string;
let isServerUp: boolean;
let serverTicks: ServerTicks = {};
let serverStatus: string;
let isClosed: boolean;
/** The accounts send their symbols only after this function has resolved. */
let listed: () => Promise<void>;
let answer: () => BridgeCallResult | Promise<BridgeCallResult>;

beforeAll(() => guardPresses(() => ""));
beforeEach(() => {
  ServerAccountsStore.setState({ known: "known" });
  vi.useFakeTimers();
  localStorage.clear();
  orders.length = 0;
  answer = () => DONE;
  margin = null;
  currency = "USD";
  isServerUp = true;
  serverTicks = {};
  serverStatus = "connected";
  isClosed = false;
  listed = async () => {};
  for (const id of ["A", "B"]) {
    const tick = { trade_tick_value: 1, trade_tick_size: 0.00001 };
    rules[id] = { digits: 5, point: 0.00001, volume_min: 0.01, volume_step: 0.01, ...tick };
    balances[id] = 10_000;
  }
  const connections = () =>
    ["A", "B"].map((connectionId) => ({
      connectionId,
      platform: "mt5",
      status: serverStatus,
      kursfrischeServer: priceCheck([{ symbol: "EURUSD", isHeld: false, isOpen: !isClosed }], Date.now()),
      account: { balance: balances[connectionId], freeMargin: balances[connectionId], currency },
      ticks: serverTicks,
    }));
  installHost({
    api: {
      fetch: async () =>
        isServerUp
          ? { status: 200, ok: true, data: { connected: true, connections: connections() } }
          : { status: 500, ok: false },
    },
    bridge: {
      onTick: ticks.on,
      onPositions: positions.on,
      subscribeTicks: async () => ({ ok: true, result: {} }),
      calcMargin: async () => (margin === null ? { ok: false, error: "none" } : { ok: true, result: { margin } }),
      symbols: async ({ connection_id }) => {
        await listed();
        const symbols = ["EURUSD", "GBPUSD"].map((name) => ({
          ...placeholderSymbol(name),
          ...rules[String(connection_id)],
        }));
        return { ok: true, result: { symbols } };
      },
      trade: async (command) => {
        orders.push(command);
        return answer();
      },
    },
  });
  setBridgeDataEnabled(true);
  const store = BrokerStore.getState();
  store.setConnections([account("A")]);
  for (const id of ["A", "B"]) store.setConnectionSymbols(id, ["EURUSD", "GBPUSD", "XRPUSD"]);
  store.setActiveBrokerAuto(account("A"), "chart");
  SymbolGroupStore.getState().setGroupSymbol("blue", "EURUSD");
});
afterEach(() => {
  cleanup();
  for (const id of ["trade", "chart-main"]) forgetPanel(id);
  setBridgeDataEnabled(false);
  BrokerStore.getState().resetBrokerAuswahl();
  CommandsStore.setState(CommandsStore.getInitialState());
  OpenCommandsStore.setState({ commands: {} });
  TicketFormsStore.setState({ byPanel: new Map() });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const settle = (ms = 150) => act(() => vi.advanceTimersByTimeAsync(ms));
const price = async (bid: number, { symbol = "EURUSD", connection_id = "A", spread = 0.0002 } = {}) => {
  act(() => ticks.send({ connection_id, symbol, bid, ask: bid + spread, time: 1 }));
  await settle();
};
async function open(mode: TradeMode, panelId = "trade") {
  SettingsStore.getState().setTradeMode(mode);
  const view = render(<TradePanel panelId={panelId} />);
  await settle();
  return view;
}
const prices = createOrderPrices();
const connection = account("A");
const formOf = (symbol = "EURUSD", panelId = "trade") => ticketFormOf({ panelId, symbol, connection, prices });
/** Sets the stop-loss lines, as if the user had dragged them on the chart. */
const showStops = ({ panelId = "trade", symbol = "EURUSD", longSl = 1.0952, shortSl = 1.105 } = {}) =>
  act(() => changeTicketForm({ panelId, symbol, connection, prices }, { linesShown: true, longSl, shortSl }));
// These are the last buttons of the panel.
const buy = () => screen.getAllByRole("button").at(-1) as HTMLButtonElement;
const sell = () => screen.getAllByRole("button").at(-2) as HTMLButtonElement;
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByRole("textbox", { name: label }), { target: { value } });

test("order by risk: the lot loses the wanted amount at the stop that is sent", async () => {
  await open("risk");
  expect(buy().disabled).toBe(true);
  await price(1.1);
  showStops();
  await settle();
  expect(buy().textContent).toContain("0.20 Lot · −100.00");
  fireEvent.click(buy());
  await settle();
  const { command_id, ...order } = orders[0] as MtTradeCommand;
  expect(order).toEqual({ connection_id: "A", action: "buy", symbol: "EURUSD", volume: 0.2, sl: 1.0952, tp: 1.1102 });
  expect(command_id).toBeTruthy();
  expect(screen.getByText("Buy 0.20 EURUSD — Ausgeführt")).toBeTruthy();
  expect(formOf().linesShown).toBe(false);
  expect(buy().disabled).toBe(true);
});

test("a stop isn't called too close to the price while there is no price", async () => {
  showStops();
  await open("risk");
  expect(screen.queryByText(/SL liegt beim Marktpreis/)).toBeNull();
  await price(1.0952);
  await settle();
  screen.getByText(/SL liegt beim Marktpreis/);
});

test("a higher margin over the weekend doesn't block the orders on Monday", async () => {
  margin = 2_000_000;
  await open("risk");
  await price(1.1);
  showStops();
  await settle();
  expect(buy().disabled).toBe(true);
  // If an answer gets lost, the limit stays.
  for (const answered of [100_000, null]) {
    margin = answered;
    await settle(60_000);
    await price(1.1);
    expect(buy().textContent).toContain("0.10 Lot");
  }
});

test("after an account in yen was signed in, no order is calculated with a tick value in dollars", async () => {
  await open("risk");
  await price(1.1);
  showStops();
  await settle();
  expect(buy().textContent).toContain("0.20 Lot");
  [currency, balances.A] = ["JPY", 1_500_000];
  rules.A = { ...rules.A, trade_tick_value: 150 };
  await settle(2500);
  await price(1.1);
  await settle(400);
  expect(buy().textContent).toContain("0.20 Lot · −15'000.00");
  // The unit changes, too, because 50 yen aren't 50 dollars.
  screen.getByRole("radio", { name: "JPY" });
});

test("if another account is signed in, even a ticket whose account was chosen waits for its rules", async () => {
  BrokerStore.getState().setBinding("EURUSD", { connectionId: "A", broker: "", platform: "mt5" });
  await open("risk");
  await price(1.1);
  showStops();
  await settle();
  expect(buy().textContent).toContain("0.20 Lot");
  const list = later<void>();
  listed = () => list.promise;
  [currency, balances.A] = ["JPY", 1_500_000];
  rules.A = { ...rules.A, trade_tick_value: 150 };
  await settle(2500);
  await price(1.1);
  await settle(400);
  expect(buy().disabled).toBe(true);
  list.settle();
  await settle(400);
  await price(1.1);
  await settle(400);
  expect(buy().textContent).toContain("0.20 Lot · −15'000.00");
});

test("lots that were typed for one symbol aren't used for another, nor an amount in yen for dollars", async () => {
  const lots = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Lot-Grösse" }).value;
  const show = (symbol: string) => act(() => SymbolGroupStore.getState().setGroupSymbol("blue", symbol));
  await open("classic");
  type("Lot-Grösse", "5");
  show("GBPUSD");
  expect(lots()).toBe("0.10");
  type("Lot-Grösse", "0.02");
  show("XRPUSD");
  expect(lots()).toBe("0.02");
  show("EURUSD");
  expect(lots()).toBe("5");

  currency = "JPY";
  act(() => SettingsStore.getState().setTradeMode("risk"));
  await settle(2500);
  showStops();
  fireEvent.click(screen.getByRole("radio", { name: "JPY" }));
  type("Risiko", "5000");
  currency = "USD";
  await settle(2500);
  await price(1.1);
  await settle(400);
  expect(buy().textContent).toContain("0.10 Lot · −50.00");
});

test("lots that were typed for one account aren't used for the next account in the same program", async () => {
  const lots = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Lot-Grösse" }).value;
  await open("classic");
  await settle(2500);
  for (const [typed, next, left] of [
    ["5", "JPY", "0.10"],
    ["0.02", "USD", "0.02"],
  ] as const) {
    type("Lot-Grösse", typed);
    currency = next;
    await settle(2500);
    expect(lots()).toBe(left);
  }
});

test("what was typed for one account isn't used when the ticket changes to another account", async () => {
  BrokerStore.getState().setConnections([account("A"), account("B")]);
  const choose = async (id: string) => {
    fireEvent.click(screen.getByRole("button", { name: new RegExp(`^Broker ${id}`) }));
    await settle(500);
    await price(1.1, { connection_id: id });
  };
  await open("classic");
  const sizes: string[] = [];
  for (const id of ["A", "B", "A", "B", "A"]) {
    await choose(id);
    if (sizes.length === 0) type("Lot-Grösse", "5");
    sizes.push(`${id} ${screen.getByRole<HTMLInputElement>("textbox", { name: "Lot-Grösse" }).value}`);
    // In the meantime, another account is signed in on this connection.
    if (sizes.length === 4) act(() => treatAsOtherAccount("A"));
    fireEvent.click(screen.getByRole("button", { name: "Konto wechseln" }));
    await settle();
  }
  expect(sizes).toEqual(["A 5", "B 0.10", "A 5", "B 0.10", "A 0.10"]);
});

test("a bridge may use any string as an account id", async () => {
  BrokerStore.getState().setConnections([account("__proto__")]);
  BrokerStore.getState().setConnectionSymbols("__proto__", ["EURUSD"]);
  BrokerStore.getState().setActiveBrokerAuto(account("__proto__"), "chart");
  await open("classic");
  expect(screen.getByText("Broker __proto__")).toBeTruthy();
});

test("thousandths of a lot are sent as typed if the broker accepts them", async () => {
  rules.A = { ...rules.A, volume_min: 0.001, volume_step: 0.001 };
  await open("classic");
  await price(1.1);
  type("Lot-Grösse", "0.004");
  expect(buy().textContent).toContain("0.004 Lot");
  fireEvent.click(buy());
  expect(orders).toMatchObject([{ volume: 0.004 }]);
});

test("if the first lots are too small for the account, the ticket says so, and sends nothing", async () => {
  rules.A = { ...rules.A, volume_min: 1, volume_step: 1 };
  await open("classic");
  await price(1.1);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Lot-Grösse" });
  expect([field.value, screen.getByRole("alert").textContent]).toEqual(["0.10", "Mindestens 1 Lot."]);
  for (const button of [buy(), sell()])
    expect([button.disabled, button.dataset.tooltip]).toEqual([true, "Mindestens 1 Lot."]);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  await settle();
  expect([orders, toast.list().map(({ text }) => text)]).toEqual([[], ["Mindestens 1 Lot."]]);
  fireEvent.keyDown(field, { key: "ArrowUp" });
  expect([field.value, buy().textContent]).toEqual(["1.00", expect.stringContaining("1.00 Lot")]);
  fireEvent.click(buy());
  expect(orders).toMatchObject([{ volume: 1 }]);
});

test("who has emptied the lots and presses the shortcut is told that lots are missing", async () => {
  await open("classic");
  await price(1.1);
  type("Lot-Grösse", "");
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  await settle();
  expect([orders, toast.list().map(({ text }) => text)]).toEqual([[], ["Bitte eine Lot-Grösse eingeben."]]);
});

test("a double click, a held key and a held shortcut send only one order each", async () => {
  await open("classic");
  await price(1.1);
  fireEvent.click(buy(), { detail: 1 });
  await settle(30);
  fireEvent.click(buy(), { detail: 2 });
  // The browser clicks a focused button at every repeat of the key, unless this is prevented.
  expect(fireEvent.keyDown(buy(), { key: "Enter", repeat: true })).toBe(false);
  await settle(1500);
  expect(orders).toHaveLength(1);

  const lots = { buy: 0.1, sell: 0.1 };
  expect(QuickOrderStore.getState().order).toEqual({ symbol: "EURUSD", account: "Broker A", lots });
  for (let repeat = 0; repeat < 40; repeat++) {
    act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
    await settle(repeat === 0 ? 600 : 33);
  }
  expect(orders).toHaveLength(2);
  await settle(1500);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(orders).toHaveLength(3);
});

test("who buys and sells in turn, twice a second, gets every order", async () => {
  await open("classic");
  await price(1.1);
  for (const side of ["buy", "sell", "buy", "sell"] as const) {
    act(() => sendEvent("brantel:quick-trade", { side }));
    await settle(500);
  }
  expect(orders.map(({ action }) => action)).toEqual(["buy", "sell", "buy", "sell"]);
});

test("a quick trade isn't offered for a ticket whose levels the chart doesn't show", async () => {
  SymbolGroupStore.getState().setPanelSymbol("trade-2", "EURUSD");
  await open("classic");
  const second = await open("classic", "trade-2");
  await price(1.1);
  const isOffered = () => QuickOrderStore.getState().order !== null;
  act(() => notePanelUsed("trade"));
  expect(isOffered()).toBe(true);
  fireEvent.pointerDown(second.getAllByRole("button").at(-1) as HTMLElement);
  expect(isOffered()).toBe(false);
  second.unmount();
  expect(isOffered()).toBe(true);
});

test("while an order is running, no other order is sent, even after the panel was opened again", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  const { unmount } = await open("classic");
  await price(1.1);
  fireEvent.click(buy());
  await settle();
  expect([buy().disabled, sell().disabled]).toEqual([true, true]);
  act(() => sendEvent("brantel:quick-trade", { side: "sell" }));
  unmount();
  const again = await open("classic");
  await price(1.1);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(buy().disabled).toBe(true);
  expect(orders).toHaveLength(1);

  // The tab is hidden when the answer arrives, but the user must still see the message.
  again.unmount();
  slow.settle({ ok: false, error: "bridge exited (code=1, signal=null)" });
  await settle();
  const told = toast.overPage(toast.list()).map(({ text }) => text);
  expect(told).toEqual([
    expect.stringMatching(/^Sell .* nicht gesendet/),
    expect.stringMatching(/^Buy .* nicht jede Order gesendet/),
    UNCLEAR,
  ]);
});

test("a second order is prevented even after a refused press, and after the view was opened again", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  const { unmount } = await open("classic");
  await price(1.1);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  type("Lot-Grösse", "0.1.1");
  act(() => sendEvent("brantel:quick-trade", { side: "sell" }));
  type("Lot-Grösse", "0.1");
  act(() => sendEvent("brantel:quick-trade", { side: "sell" }));
  expect(buy().disabled).toBe(true);
  slow.settle(DONE);
  await settle();
  // The shortcut is still held down while the panel's tab is left and opened again.
  unmount();
  await open("classic");
  await price(1.1);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(orders).toHaveLength(1);
  expect(screen.getByText(/^Buy EURUSD: nicht jede Order gesendet/)).toBeTruthy();
});

test("who presses too quickly learns which purchase wasn't sent, also after further orders", async () => {
  await open("classic");
  await price(1.1);
  const told = () => toast.list().map(({ text }) => text.replace(/ — .*/, ""));
  fireEvent.click(buy());
  await settle();
  fireEvent.click(buy());
  fireEvent.click(sell());
  await settle(1300);
  fireEvent.click(buy());
  await settle();
  expect(orders).toHaveLength(3);
  const ignored = "Buy EURUSD: nicht jede Order gesendet";
  expect(told()).toEqual(["Buy 0.10 EURUSD", ignored, "Sell 0.10 EURUSD", "Buy 0.10 EURUSD"]);
  await settle(6000);
  expect(told()).toEqual([ignored]);
  await settle(6000);
  expect(told()).toEqual([]);
});

test("who sells while his purchase is on its way isn't told that the sale was a second one, even if he tries again", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  await open("classic");
  await price(1.1);
  const told = () => screen.queryAllByText(/^Sell EURUSD/).map(({ textContent }) => textContent);
  fireEvent.click(buy());
  await settle();
  act(() => sendEvent("brantel:quick-trade", { side: "sell" }));
  slow.settle(DONE);
  await settle(300);
  act(() => sendEvent("brantel:quick-trade", { side: "sell" }));
  expect(orders).toHaveLength(1);
  expect(told()).toEqual(["Sell EURUSD: nicht gesendet — die Order davor war noch unterwegs."]);
});

test("who sells again, after the first press came too soon, is told that no sale was sent only until one is", async () => {
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  await open("classic");
  await price(1.1);
  const quickSell = async () => {
    act(() => sendEvent("brantel:quick-trade", { side: "sell" }));
    await settle(1500);
  };
  const told = () => toast.list().map(({ text }) => text.replace(/ — .*/, ""));
  fireEvent.click(buy());
  await settle();
  await quickSell();
  slow.settle(DONE);
  await settle();
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10004" } });
  await quickSell();
  expect(told()).toContain("Sell EURUSD: nicht gesendet");
  answer = () => DONE;
  await quickSell();
  expect(orders).toHaveLength(3);
  await settle(6000);
  expect(told()).toEqual(["Sell EURUSD: nicht jede Order gesendet"]);
});

test("after a click with the mouse, a key press sends nothing, and after a key press, the button keeps the focus", async () => {
  await open("classic");
  await price(1.1);
  buy().focus();
  fireEvent.mouseDown(buy());
  fireEvent.click(buy(), { detail: 1 });
  await settle();
  expect(document.activeElement).toBe(document.body);
  buy().focus();
  fireEvent.click(buy(), { detail: 0 });
  await settle();
  expect(document.activeElement).toBe(buy());
});

test("while an order may still run, the next one asks first, and only the order of the question is sent", async () => {
  answer = () => ({ ok: false, error: "RPC timeout: method=trade" });
  await open("classic");
  await price(1.1);
  fireEvent.click(buy());
  await settle(60_000);
  expect(screen.getByText(UNCLEAR)).toBeTruthy();
  answer = () => DONE;
  const wanted = () => fireEvent.click(screen.getByRole("button", { name: "Trotzdem senden" }));
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(screen.getByText(/^Die erste Order läuft vielleicht noch: Buy 0\.10 EURUSD · Broker A\./)).toBeTruthy();
  type("Lot-Grösse", "0.5");
  wanted();
  expect(screen.getByText(/^Ticket oder Kurs hat sich inzwischen geändert/)).toBeTruthy();
  expect(orders).toHaveLength(1);

  fireEvent.click(buy());
  expect(orders).toHaveLength(1);
  wanted();
  await settle(1500);
  expect(orders.map(({ volume }) => volume)).toEqual([0.1, 0.5]);
  // The user has already confirmed once, so there is no second question.
  fireEvent.click(buy());
  expect(orders).toHaveLength(3);
});

test("a click and a shortcut right after it send only one order, and a rejected order can be sent again immediately", async () => {
  await open("classic");
  await price(1.1);
  fireEvent.click(buy());
  await settle(30);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(orders).toHaveLength(1);
  await settle(1500);
  answer = () => ({ ok: true, result: { success: false, error: "retcode_10004" } });
  fireEvent.click(buy());
  await settle(30);
  fireEvent.click(buy());
  expect(orders).toHaveLength(3);
});

test("an order without an answer only blocks orders for its own symbol and account", async () => {
  const store = BrokerStore.getState();
  const bind = (connectionId: string) => store.setBinding("EURUSD", { connectionId, broker: "", platform: "mt5" });
  store.setConnections([account("A"), account("B")]);
  bind("A");
  answer = () => new Promise(() => {});
  await open("classic");
  await price(1.1);
  fireEvent.click(buy());
  await settle();
  expect(buy().disabled).toBe(true);
  act(() => bind("B"));
  await settle(400);
  await price(1.1, { connection_id: "B" });
  fireEvent.click(buy());
  expect(orders.map(({ connection_id }) => connection_id)).toEqual(["A", "B"]);
});

test("a price that isn't confirmed any more disappears until a new one arrives", async () => {
  await open("classic");
  await price(1.1);
  await settle(30_000);
  expect(buy().disabled).toBe(false);
  isServerUp = false;
  await settle(25_000);
  expect(screen.getByText(/Warte auf Live-Preis/)).toBeTruthy();
  expect([buy().disabled, buy().dataset.tooltip]).toEqual([true, "Warte auf Live-Preis vom Broker …"]);
  await price(1.1);
  expect(buy().disabled).toBe(false);
});

test("a click that was under way when the account changed sends nothing, even if the new price is known", async () => {
  serverTicks = { EURUSD: { bid: 1.2, ask: 1.2002 } };
  const store = BrokerStore.getState();
  const bind = (connectionId: string) => store.setBinding("EURUSD", { connectionId, broker: "", platform: "mt5" });
  store.setConnections([account("A"), account("B")]);
  bind("A");
  await open("classic");
  await settle();
  expect(buy().disabled).toBe(false);
  act(() => bind("B"));
  await settle(100);
  expect(screen.getByText("Broker B")).toBeTruthy();
  expect(buy().disabled).toBe(true);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(orders).toEqual([]);
  await settle(250);
  expect(buy().disabled).toBe(false);
});

test("a message about an order names its account if the ticket shows another account by now", async () => {
  serverTicks = { EURUSD: { bid: 1.2, ask: 1.2002 } };
  const slow = later<BridgeCallResult>();
  answer = () => slow.promise;
  const store = BrokerStore.getState();
  const bind = (connectionId: string) => store.setBinding("EURUSD", { connectionId, broker: "", platform: "mt5" });
  store.setConnections([account("A"), account("B")]);
  bind("A");
  await open("classic");
  await settle();
  fireEvent.click(buy());
  act(() => bind("B"));
  await settle();
  slow.settle(DONE);
  await settle();
  expect(screen.getByText("Broker B")).toBeTruthy();
  expect(screen.getByText("Buy 0.10 EURUSD · Broker A — Ausgeführt")).toBeTruthy();
});

test("nothing is sent without a price of this symbol on this account", async () => {
  await open("classic");
  await price(1.3, { symbol: "GBPUSD" });
  await price(1.1, { connection_id: "B" });
  expect(buy().disabled).toBe(true);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(screen.getByText("Warte auf Live-Preis vom Broker …")).toBeTruthy();

  await price(1.1);
  expect(buy().disabled).toBe(false);
  // The chart changes to another symbol, so the old price disappears at once.
  act(() => SymbolGroupStore.getState().setGroupSymbol("blue", "GBPUSD"));
  expect(buy().disabled).toBe(true);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(orders).toEqual([]);
});

test("a price that another view received long ago isn't used", async () => {
  serverTicks = { EURUSD: { bid: 1.2, ask: 1.2002 } };
  const { unmount } = await open("classic");
  await settle();
  expect(buy().disabled).toBe(false);
  unmount();
  await settle(600_000);
  isServerUp = false;
  await open("classic");
  await settle();
  expect(buy().disabled).toBe(true);
});

test("after the computer slept into the weekend, the server's price replaces the old one", async () => {
  serverTicks = { EURUSD: { bid: 1.2, ask: 1.2002 } };
  await open("classic");
  await price(1.1);
  await settle(5000);
  expect(buy().textContent).toContain("1.1002");
  await settle(7_200_000);
  expect(buy().textContent).toContain("1.2002");
});

test("right after the computer slept, a click sends nothing, and other data of the account doesn't restore the old price", async () => {
  await open("classic");
  await price(1.1);
  // The timers slept, too, so the old price hasn't been removed yet.
  vi.setSystemTime(Date.now() + 7_200_000);
  fireEvent.click(buy());
  expect(screen.getByText("Warte auf Live-Preis vom Broker …")).toBeTruthy();

  await price(1.1);
  await settle(3000);
  expect(buy().disabled).toBe(false);
  vi.setSystemTime(Date.now() + 7_200_000);
  act(() => positions.send({ connection_id: "A", positions: [] }));
  expect(buy().disabled).toBe(true);

  await price(1.1);
  await settle(3000);
  expect(buy().disabled).toBe(false);
  vi.setSystemTime(Date.now() + 7_200_000);
  // The price has changed in the two hours, but the button still shows the old one.
  act(() => ticks.send({ connection_id: "A", symbol: "EURUSD", bid: 1.2, ask: 1.2002, time: 1 }));
  fireEvent.click(buy());
  expect(orders).toEqual([]);
  await settle(500);
  expect(buy().textContent).toContain("1.2002");
});

test("the last price of an account that the server has lost isn't used, even if the server repeats it", async () => {
  serverTicks = { EURUSD: { bid: 1.2, ask: 1.2002 } };
  const far = { ...account("A"), local: false };
  BrokerStore.getState().setConnections([far]);
  setRelayedTickConnections(["A"]);
  await open("classic");
  await settle(1000);
  expect(buy().disabled).toBe(false);
  serverStatus = "offline";
  await settle(15_000);
  expect(buy().disabled).toBe(true);
  setRelayedTickConnections([]);
});

test("if the lots have just become much larger, the order uses the lots that the user could read", async () => {
  await open("risk");
  await price(1.1);
  showStops();
  await settle(1000);
  expect(buy().textContent).toContain("0.20 Lot");
  await price(1.096);
  expect(buy().textContent).toContain("1.00 Lot");
  fireEvent.click(buy());
  await settle(1500);
  expect(orders).toMatchObject([{ volume: 0.2, sl: 1.0952 }]);
  showStops();
  await settle();
  fireEvent.click(buy());
  expect(orders[1]).toMatchObject({ volume: 1 });
  // The price crosses the stop and returns. No order was possible a moment ago, so the click sends nothing.
  await settle(1500);
  showStops();
  await price(1.095);
  await settle(1000);
  await price(1.0956);
  expect(buy().textContent).toContain("1.66 Lot");
  fireEvent.click(buy());
  expect(orders).toHaveLength(2);
});

test("a secondary panel calculates with the rules and the balance of its own account", async () => {
  rules.A = { digits: 5, volume_min: 1, volume_step: 1 };
  balances.B = 2000;
  const store = BrokerStore.getState();
  store.setSymbols([{ ...placeholderSymbol("EURUSD"), ...rules.A }]);
  store.setConnections([account("A"), account("B")]);
  store.setBinding("EURUSD", { connectionId: "B", broker: "", platform: "mt5" });
  SymbolGroupStore.getState().setPanelGroup("trade-2", "blue");
  await open("risk", "trade-2");
  await price(1.1, { connection_id: "B" });
  showStops({ panelId: "trade-2" });
  await settle();
  fireEvent.click(buy());
  expect(orders).toMatchObject([{ connection_id: "B", volume: 0.04, sl: 1.0952 }]);
  expect(BrokerStore.getState().activeBroker?.id).toBe("A");

  // A chart in the panel's link group now uses another account than the active one.
  expect(screen.queryByText("Fenster-Konto")).toBeNull();
  SymbolGroupStore.getState().setPanelGroup("chart-2", "blue");
  act(() => TradeSourceStore.getState().setTradeHere("chart-2", true));
  screen.getByText("Fenster-Konto");
  act(() => TradeSourceStore.getState().clearPanel("chart-2"));
});

test("an order only contains the values of its own ticket", async () => {
  SymbolGroupStore.getState().setPanelSymbol("trade-2", "EURUSD");
  const first = within((await open("classic")).container);
  const second = within((await open("classic", "trade-2")).container);
  const buyIn = (ticket: typeof first) => ticket.getAllByRole("button").at(-1) as HTMLButtonElement;
  await price(1.1);
  await settle(400);
  fireEvent.change(first.getByRole("textbox", { name: "Stop-Loss" }), { target: { value: "1.09" } });
  fireEvent.click(buyIn(second));
  await settle(1500);
  expect(orders).toHaveLength(1);
  expect(orders[0]).not.toHaveProperty("sl");

  act(() => SettingsStore.getState().setTradeMode("risk"));
  for (const { getByRole } of [first, second]) fireEvent.click(getByRole("button", { name: "SL anzeigen" }));
  await settle();
  fireEvent.click(buyIn(first));
  await settle(1500);
  expect([buyIn(first).disabled, buyIn(second).disabled]).toEqual([true, false]);
});

test("if two tickets have the same symbol, the chart uses the levels of the one that was used last", async () => {
  const exchangeRecord = createExchangeRecord(null, null);
  const chart = (symbol: string) => <OrderLines {...({ symbol, digits: 5, exchangeRecord } as ChartOverlayProps)} />;
  const { rerender } = render(chart("EURUSD"));
  const onChart = () => exchangeRecord.getState().lines.ticket?.lines.risk ?? [];
  const target = () => onChart().find(({ id }) => id === "risk-tp")?.price;
  SymbolGroupStore.getState().setPanelSymbol("trade-2", "EURUSD");
  await open("risk");
  const other = await open("risk", "trade-2");
  await price(1.1);
  for (const panelId of ["trade", "trade-2"]) showStops({ panelId });
  await settle();
  const [first, second] = screen.getAllByRole("textbox", { name: "C/R" }) as [HTMLElement, HTMLElement];
  fireEvent.change(first, { target: { value: "5" } });
  fireEvent.pointerDown(first);
  expect(target()).toBe(1.1252);
  await price(1.1001);
  expect(target()).toBe(1.1258);
  fireEvent.pointerDown(second);
  expect(target()).toBe(1.1105);
  act(() => onChart()[0]?.onDrag?.(1.09));
  expect([formOf("EURUSD", "trade-2").longSl, formOf().longSl]).toEqual([1.09, 1.0952]);
  // A visible ticket replaces a hidden one on the chart. After a ticket was closed, its levels are gone.
  other.unmount();
  expect(target()).toBe(1.1258);
  act(() => forgetPanel("trade-2"));
  expect(formOf("EURUSD", "trade-2").linesShown).toBe(false);

  rerender(chart("GBPUSD"));
  expect(onChart()).toEqual([]);
  act(() => SymbolGroupStore.getState().setGroupSymbol("blue", "GBPUSD"));
  await settle();
  await price(1.1, { symbol: "GBPUSD" });
  showStops({ symbol: "GBPUSD" });
  expect(target()).toBe(1.1252);
});

test("a cheap coin has small pips, and a stop that was dragged below 0 blocks the order", async () => {
  SymbolGroupStore.getState().setGroupSymbol("blue", "XRPUSD");
  await open("risk");
  await price(0.5, { symbol: "XRPUSD", spread: 0.0004 });
  fireEvent.click(screen.getByRole("button", { name: "SL anzeigen" }));
  await settle();
  expect(formOf("XRPUSD")).toMatchObject({ longSl: 0.4982, shortSl: 0.5022 });
  showStops({ symbol: "XRPUSD", longSl: -19.5 });
  await settle();
  expect(buy().disabled).toBe(true);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(screen.getByText("Trade nicht möglich — bitte SL/Risiko/Margin prüfen.")).toBeTruthy();
  expect(orders).toEqual([]);
});

test("if a coin has no tick value, the user types the lots, until the account's own trade has shown the value", async () => {
  SymbolGroupStore.getState().setGroupSymbol("blue", "XRPUSD");
  await open("risk");
  await price(0.5, { symbol: "XRPUSD", spread: 0 });
  showStops({ symbol: "XRPUSD", longSl: 0.49, shortSl: 0.51 });
  await settle(5000);
  await price(0.5, { symbol: "XRPUSD", spread: 0 });
  expect(screen.getByText(/^Was eine Preisbewegung in Geld ausmacht/)).toBeTruthy();
  expect(buy().textContent).toContain("0.10 Lot");
  const held = { symbol: "XRPUSD", type: "buy", volume: 1, openPrice: 0.48, currentPrice: 0.5, profit: 200 };
  for (const rows of [[held], []]) {
    act(() => positions.send({ connection_id: "A", positions: rows }));
    await settle(500);
    // The loss is 100 dollars, because one lot has 10,000 coins.
    expect(buy().textContent).toContain("1.00 Lot · −100.00");
  }
});

test("a message about one form disappears when the user opens the other form", async () => {
  await open("risk");
  await price(1.1);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(screen.getByText(/Bitte zuerst »SL anzeigen« klicken/)).toBeTruthy();
  fireEvent.click(screen.getByRole("radio", { name: "Klassisch" }));
  expect(screen.queryByText(/Bitte zuerst »SL anzeigen« klicken/)).toBeNull();
});

test("classic order: typed levels are sent, and wrong or unreadable ones stop the order", async () => {
  await open("classic");
  await price(1.1);
  type("Stop-Loss", "1.2");
  fireEvent.click(buy());
  // The message is shown beside the field and at the button.
  expect(screen.getAllByText("Kauf: SL muss unter dem Preis liegen")).toHaveLength(2);
  // The field shows a stop that can't be read. An order without a stop would not be what the screen shows.
  type("Stop-Loss", "1.08.50");
  fireEvent.click(buy());
  expect(orders).toEqual([]);
  type("Stop-Loss", "1,0850");
  type("Lot-Grösse", "0.004");
  fireEvent.click(buy());
  await settle();
  expect(orders).toMatchObject([{ volume: 0.01, sl: 1.085 }]);
  expect(orders[0]).not.toHaveProperty("tp");
  expect(formOf().sl).toBe("1.08500");
});

test("a stop that was typed in pips before the first price is calculated when the price arrives", async () => {
  await open("classic");
  fireEvent.change(screen.getByRole("combobox", { name: "Stop-Loss-Eingabemodus" }), { target: { value: "1" } });
  type("Stop-Loss", "50");
  expect(formOf().sl).toBe("");
  await price(1.1, { spread: 0.0002 });
  expect(formOf().sl).toBe("1.09510");
  // A stop that was dragged on the chart is shown in the field, and not written back in another format.
  act(() => changeTicketForm({ panelId: "trade", symbol: "EURUSD", connection, prices }, { sl: "1.09" }));
  await price(1.11);
  expect(formOf().sl).toBe("1.09");
  expect(screen.getByRole<HTMLInputElement>("textbox", { name: "Stop-Loss" }).value).toBe("1.09");
});

test("a stop that was typed in pips stays at its price, and a warning shows when its distance has clearly changed", async () => {
  await open("classic");
  await price(1.1, { spread: 0 });
  fireEvent.change(screen.getByRole("combobox", { name: "Stop-Loss-Eingabemodus" }), { target: { value: "1" } });
  type("Stop-Loss", "25");
  for (const [now, pips, isWarning] of [
    [1.1, 25, false],
    [1.0996, 21, false],
    [1.099, 15, true],
    // The warning doesn't blink while the distance changes a little.
    [1.0996, 21, true],
    [1.1, 25, false],
  ] as const) {
    await price(now, { spread: 0 });
    expect(formOf().sl).toBe("1.09750");
    const shown = screen.getByText(`${pips} Pips · ${pips}0 Punkte`);
    expect(shown.querySelector("svg") !== null).toBe(isWarning);
  }
});

test("the money at a stop is written like all other money, so that millions don't look like thousands", async () => {
  await open("classic");
  await price(1.1);
  type("Lot-Grösse", "50");
  type("Stop-Loss", "1.05");
  await settle();
  expect(screen.getByText(/^Risiko/).textContent).toMatch(/^Risiko −\d{3}'\d{3}$/);
});

test.each(["Preis", "Pips", "Punkte", "Prozent %", "Währung $", "Chance/Risiko (R:R)"])(
  "a stop or target in %s that was deleted again isn't sent",
  async (unit) => {
    await open("classic");
    await price(1.1);
    const emptied = unit.startsWith("Chance") ? ["Take-Profit"] : ["Stop-Loss", "Take-Profit"];
    type("Stop-Loss", "1.09");
    for (const level of emptied) {
      const units = screen.getByRole<HTMLSelectElement>("combobox", { name: `${level}-Eingabemodus` });
      fireEvent.change(units, { target: { value: [...units.options].find(({ text }) => text === unit)?.value } });
      const typed = unit === "Preis" ? (level === "Stop-Loss" ? "1.09" : "1.11") : "90";
      // Type and delete single digits, as the user does. After each digit, the number is another level.
      for (let length = 1; length <= typed.length; length++) type(level, typed.slice(0, length));
      expect(formOf()[level === "Stop-Loss" ? "sl" : "tp"]).toMatch(/^\d/);
      for (let length = typed.length - 1; length >= 0; length--) type(level, typed.slice(0, length));
    }
    fireEvent.click(buy());
    await settle();
    expect(orders).toHaveLength(1);
    expect(orders[0]).not.toHaveProperty("tp");
    if (emptied.length === 2) expect(orders[0]).not.toHaveProperty("sl");
  },
);

test.each([
  ["classic", "Lot-Grösse", "0.10 Lot", "»0.10 Lot« ist keine Zahl."],
  ["classic", "Stop-Loss", "1.08.50", "»1.08.50« ist keine Zahl."],
  ["classic", "Stop-Loss", "10850", /10850 liegt weit weg vom Markt/],
  ["risk", "Risiko", "1.000", /1.000 lässt sich auf zwei Arten lesen/],
  ["risk", "C/R", "2x", "»2x« ist keine Zahl."],
] as const)(
  "in the %s ticket, no order is sent if the field %j contains %j, and a message says why",
  async (mode, field, text, why) => {
    const { unmount } = await open(mode);
    await price(1.1);
    showStops();
    if (mode === "risk") fireEvent.click(screen.getByRole("radio", { name: "$" }));
    type(field, text);
    expect(screen.getAllByText(why)).not.toEqual([]);
    act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
    expect(toast.list()).toMatchObject([{ tone: "error", text: expect.stringMatching(why) }]);
    // The typed text is kept when the view is closed, even if it isn't a number. Only an unreadable stop is lost.
    unmount();
    await open(mode);
    await price(1.1);
    const isLevel = field === "Stop-Loss";
    expect(screen.getByRole<HTMLInputElement>("textbox", { name: field }).value).toBe(isLevel ? "" : text);
    act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
    expect(orders).toHaveLength(isLevel ? 1 : 0);
  },
);

test.each([
  ["Stop-Loss", /Preis/, "0", "SL zu weit weg — Einheit und Ziffern prüfen"],
  ["Take-Profit", /Preis/, "0", "Ungültiger Preis."],
  ["Take-Profit", /R:R/, "2/1", "Bitte C/R als Zahl über 0 eingeben."],
])(
  "no order is sent if the field %j with the unit %s contains %j, and the reason is shown below the field",
  async (field, unit, text, why) => {
    await open("classic");
    await price(1.1);
    type("Stop-Loss", "1.09");
    const units = screen.getByRole<HTMLSelectElement>("combobox", { name: `${field}-Eingabemodus` });
    fireEvent.change(units, { target: { value: [...units.options].find((one) => unit.test(one.text))?.value } });
    type(field, "2");
    type(field, text);
    expect(screen.getAllByRole("alert").map(({ textContent }) => textContent)).toContain(why);
    fireEvent.click(buy());
    expect([orders, toast.list()]).toMatchObject([[], [{ text: why }]]);
  },
);

describe("a stop or target stays at its price when only its unit changes", () => {
  const field = (name: string) => screen.getByRole<HTMLInputElement>("textbox", { name });
  const choose = (unit: "price" | "pips" | "points" | "percent" | "money" | "rr", name = "Stop-Loss") => {
    const value = String(["price", "pips", "points", "percent", "money", "rr"].indexOf(unit));
    fireEvent.change(screen.getByRole("combobox", { name: `${name}-Eingabemodus` }), { target: { value } });
    return field(name).value;
  };
  /** Sets the stop or target, as if the user had dragged its line on the chart. */
  const drag = (levels: { sl?: string; tp?: string }) =>
    act(() => changeTicketForm({ panelId: "trade", symbol: "EURUSD", connection, prices }, levels));
  const begin = async () => {
    await open("classic");
    await price(1.1);
  };

  test("in every unit, also if the lots, the price or the side change afterwards", async () => {
    await begin();
    drag({ sl: "1.09" });
    const shown = (["pips", "points", "percent", "money", "price"] as const).map((unit) => choose(unit));
    expect(shown).toEqual(["101", "1010", "0.92", "102", "1.09"]);
    choose("money");
    type("Lot-Grösse", "0.20");
    await settle();
    expect(field("Stop-Loss").value).toBe("204");
    choose("pips");
    await price(1.105);
    type("Lot-Grösse", "0.10");
    await settle();
    expect([field("Stop-Loss").value, formOf().sl]).toEqual(["151", "1.09"]);
    fireEvent.click(buy());
    await settle();
    expect(orders).toMatchObject([{ sl: 1.09 }]);
  });

  test("if the value in the new unit isn't known yet", async () => {
    await begin();
    drag({ sl: "1.09", tp: "1.12" });
    type("Lot-Grösse", "");
    expect(choose("money")).toBe("");
    type("Lot-Grösse", "0.10");
    await settle();
    expect([field("Stop-Loss").value, formOf().sl]).toEqual(["102", "1.09"]);
    drag({ sl: "" });
    expect(choose("rr", "Take-Profit")).toBe("");
    type("Stop-Loss", "1.0900");
    await settle();
    expect([field("Take-Profit").value, formOf().tp]).toEqual(["1.97", "1.12"]);
  });

  test("and its number doesn't change while the user is about to replace it", async () => {
    await begin();
    drag({ sl: "1.09" });
    expect(choose("points")).toBe("1010");
    await price(1.105);
    // This makes the ticket render again.
    act(() => changeTicketForm({ panelId: "trade", symbol: "EURUSD", connection, prices }, { tp: "1.13" }));
    expect(field("Stop-Loss").value).toBe("1010");
  });

  test("also after the target was switched off, but an empty field sends no order", async () => {
    await begin();
    drag({ sl: "1.09", tp: "1.12" });
    const target = () => formOf().tp;
    expect([choose("pips", "Take-Profit"), target()]).toEqual(["199", "1.12"]);
    const units = screen.getByRole("combobox", { name: "Take-Profit-Eingabemodus" });
    fireEvent.change(units, { target: { value: "6" } });
    expect(target()).toBe("");
    expect([choose("pips", "Take-Profit"), target()]).toEqual(["199", "1.12"]);
    choose("rr", "Take-Profit");
    type("Stop-Loss", "");
    await settle();
    expect(field("Take-Profit").value).toBe("");
    fireEvent.click(buy());
    await settle();
    expect(orders).toEqual([]);
  });

  test("if the user has typed a price. But who types 50 can mean pips, and choose them next", async () => {
    await begin();
    type("Stop-Loss", "1.0950");
    expect([choose("pips"), formOf().sl]).toEqual(["51", "1.09500"]);
    choose("price");
    type("Stop-Loss", "50");
    expect([choose("pips"), formOf().sl]).toEqual(["50", "1.09510"]);
    expect([choose("points"), formOf().sl]).toEqual(["500", "1.09510"]);
  });

  test("if the user has typed a distance, which moves to the other side of the price with the order", async () => {
    await begin();
    type("Stop-Loss", "1.0901");
    const distances = ["pips", "points", "percent", "money", "rr"] as const;
    for (const typed of distances)
      for (const next of ["price", ...distances] as const) {
        choose(typed, "Take-Profit");
        type("Take-Profit", "80");
        const { tp } = formOf();
        choose(next, "Take-Profit");
        expect([typed, next, formOf().tp]).toEqual([typed, next, tp]);
      }
    type("Stop-Loss", "1.0901");
    choose("pips");
    fireEvent.click(screen.getByRole("radio", { name: "Short" }));
    await settle();
    expect([field("Stop-Loss").value, formOf().sl]).toEqual(["100", "1.11010"]);
  });
});

test("a typed stop without a valid price blocks the order instead of being left out", async () => {
  SymbolGroupStore.getState().setGroupSymbol("blue", "XRPUSD");
  await open("classic");
  await price(0.5, { symbol: "XRPUSD", spread: 0.0004 });
  fireEvent.change(screen.getByRole("combobox", { name: "Stop-Loss-Eingabemodus" }), { target: { value: "1" } });
  type("Stop-Loss", "50");
  expect(screen.getByText(/^Risiko/)).toBeTruthy();
  type("Stop-Loss", "8000");
  // The field says what is wrong, instead of showing the risk at the former stop.
  expect(screen.queryByText(/^Risiko/)).toBeNull();
  fireEvent.click(buy());
  await settle();
  expect(screen.getAllByText("SL zu weit weg — Einheit und Ziffern prüfen")).toHaveLength(2);
  expect(orders).toEqual([]);
  type("Stop-Loss", "");
  fireEvent.click(buy());
  expect(orders).toHaveLength(1);
});

test("the reason why an order was refused disappears when the user corrects the ticket, also on the chart", async () => {
  const exchangeRecord = createExchangeRecord(null, null);
  render(<OrderLines {...({ symbol: "EURUSD", digits: 5, exchangeRecord } as ChartOverlayProps)} />);
  await open("classic");
  await price(1.1);
  const drag = (to: number) => act(() => exchangeRecord.getState().lines.ticket?.lines.draft?.[0]?.onDrag?.(to));
  for (const correct of [() => type("Stop-Loss", "1.11"), () => drag(1.11)]) {
    type("Stop-Loss", "1.09");
    fireEvent.click(sell());
    expect(toast.list()).toMatchObject([{ text: "Verkauf: SL muss über dem Preis liegen" }]);
    correct();
    expect(toast.list()).toEqual([]);
  }
  type("Stop-Loss", "1.0.9");
  fireEvent.click(buy());
  expect(toast.list()).toMatchObject([{ text: "»1.0.9« ist keine Zahl." }]);
  type("Stop-Loss", "");
  expect(toast.list()).toEqual([]);
});

test("the reason why an order for one symbol was refused disappears with this symbol", async () => {
  await open("classic");
  await price(1.1);
  type("Stop-Loss", "1.15");
  fireEvent.click(buy());
  expect(toast.list()).toMatchObject([{ text: "Kauf: SL muss unter dem Preis liegen" }]);
  act(() => SymbolGroupStore.getState().setGroupSymbol("blue", "GBPUSD"));
  await settle();
  expect(toast.list()).toEqual([]);
});

test("asks which of two accounts to use, remembers the answer, and asks again when the user wants", async () => {
  BrokerStore.getState().setConnections([account("A"), account("B")]);
  const { unmount } = await open("classic");
  fireEvent.click(screen.getByRole("button", { name: /^Broker B/ }));
  await settle();
  expect(BrokerStore.getState()).toMatchObject({ activeBroker: { id: "B" }, activeBrokerGrund: "chart" });
  unmount();
  await open("classic");
  fireEvent.click(screen.getByRole("button", { name: "Konto wechseln" }));
  expect(screen.getByText("Über welche Verbindung willst du EURUSD handeln?")).toBeTruthy();
});

test("a symbol that is opened from the watchlist keeps the account that the user chose in the ticket", async () => {
  BrokerStore.getState().setConnections([account("A"), account("B")]);
  saveTradeChoice("trade", "EURUSD", "B");
  saveTradeChoice("trade", "GBPUSD", "A");
  SymbolGroupStore.getState().setGroupSymbol("blue", "GBPUSD");
  await BrokerSymbolListsStore.getState().load(BrokerStore.getState().connections);
  await open("classic");
  const [row] = watchRows(["EURUSD"], [], (symbol) => priceAccountOf(symbol, knownAccounts("blue")));
  expect(row?.account?.connectionId).toBe("A");
  act(() => row && openRow(row, "blue"));
  await settle();
  await price(1.1);
  await price(1.1, { connection_id: "B" });
  await settle();
  fireEvent.click(buy());
  expect(orders).toMatchObject([{ connection_id: "B", symbol: "EURUSD" }]);
});

test("an answer doesn't count while an account that was chosen later is disconnected", async () => {
  const show = (state: string) =>
    act(() => BrokerStore.getState().setConnections([{ ...account("A"), state }, account("B")]));
  show("connected");
  await open("classic");
  fireEvent.click(screen.getByRole("button", { name: /^Broker B/ }));
  act(() => showInPanel("chart-main", "EURUSD", bindingForConnection(account("A"))));
  await settle();
  screen.getByRole("heading", { name: "Broker A" });
  show("unavailable");
  await settle();
  screen.getByText("Über welche Verbindung willst du EURUSD handeln?");
});

test("an answer from before a restart doesn't count while the chosen account is still connecting", async () => {
  BrokerStore.getState().setConnections([{ ...account("A"), state: "starting" }, account("B")]);
  showInPanel("trade", "EURUSD", bindingForConnection(account("A")));
  saveTradeChoice("trade", "EURUSD", "B");
  await open("classic");
  screen.getByText("Über welche Verbindung willst du EURUSD handeln?");
});

test("a message says if the chosen account replaces the one that was used before the restart", async () => {
  showInPanel("trade", "EURUSD", bindingForConnection(account("A")));
  saveTradeChoice("trade", "EURUSD", "B");
  BrokerStore.setState(({ symbolsByConnection: { A = new Set<string>() } }) => ({ symbolsByConnection: { A } }));
  await open("classic");
  screen.getByRole("heading", { name: "Broker A" });
  // If the server is slow, accounts that only the server reaches arrive later, and their symbols later still.
  act(() => BrokerStore.getState().setConnections([account("A"), account("B")]));
  await settle();
  const [said, ...others] = toast.list();
  expect([said?.text, others]).toEqual([expect.stringContaining("EURUSD wird auf Broker A"), []]);
  act(() => said?.action?.onClick());
  act(() => BrokerStore.getState().setConnectionSymbols("B", ["EURUSD"]));
  await settle();
  screen.getByRole("heading", { name: "Broker B" });
});

test("if the ticket's own account is chosen again, the account of a chart marked 'trade here' doesn't replace it", async () => {
  const show = (state: string) =>
    act(() => BrokerStore.getState().setConnections([account("A"), { ...account("B"), state }]));
  show("unavailable");
  const { setViewSourceOverride, setTradeHere } = TradeSourceStore.getState();
  setViewSourceOverride("chart-main", "B");
  setTradeHere("chart-main", true);
  await open("classic");
  fireEvent.click(screen.getByRole("button", { name: /^Broker A/ }));
  show("connected");
  await settle();
  act(() => showInPanel("chart-main", "EURUSD", bindingForConnection(account("A"))));
  await settle();
  screen.getByRole("heading", { name: "Broker A" });
});

test.each([
  ["for all panels", /^Immer Broker A/],
  ["in the watchlist", /^Broker A/],
])("if the ticket's own account is chosen %s, no button offers to change it", async (where, choice) => {
  BrokerStore.getState().setConnections([account("A"), account("B")]);
  await open("classic");
  fireEvent.click(screen.getByRole("button", { name: choice }));
  if (where === "in the watchlist") act(() => showInPanel("chart-main", "EURUSD", bindingForConnection(account("A"))));
  await settle();
  screen.getByRole("heading", { name: "Broker A" });
  expect(screen.queryByRole("button", { name: "Konto wechseln" })).toBeNull();
});

test("if a new account has the id of a removed account, the ticket asks again which account to use", async () => {
  const show = (...ids: string[]) => act(() => BrokerStore.getState().setConnections(ids.map(account)));
  show("A", "B");
  await open("classic");
  await settle(400);
  fireEvent.click(screen.getByRole("button", { name: /^Broker B/ }));
  expect(buy().textContent).toContain("Kaufen");
  act(() => forgetAccount("B"));
  show("A");
  await settle();
  show("A", "B");
  await settle();
  expect(screen.getByText("Über welche Verbindung willst du EURUSD handeln?")).toBeTruthy();
});

test("an account is reported as silent if it is disconnected, not if its list of symbols is short", async () => {
  const others = [account("elsewhere"), { ...account("away"), state: "stopped" }];
  BrokerStore.getState().setConnections([account("A"), account("B"), ...others]);
  BrokerStore.getState().setConnectionSymbols("elsewhere", ["GBPUSD"]);
  setSymbolListComplete("elsewhere", false);
  await open("classic");
  expect(screen.getByText(/^Nicht prüfbar/).textContent).toMatch(/^Nicht prüfbar: Broker away — /);
});

test("while the chosen account is connecting, the only other one gets no orders without a question", async () => {
  saveTradeChoice("trade", "EURUSD", "B");
  await open("classic");
  await price(1.1);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(screen.getByText("Über welche Verbindung willst du EURUSD handeln?")).toBeTruthy();
  expect(orders).toEqual([]);
  act(() => BrokerStore.getState().setConnections([account("A"), account("B")]));
  await price(1.1, { connection_id: "B" });
  await settle();
  fireEvent.click(buy());
  expect(orders).toMatchObject([{ connection_id: "B" }]);
});

test("choosing another account for a symbol that has its own account is undone, with a message", async () => {
  const store = BrokerStore.getState();
  store.setConnections([account("A"), account("B")]);
  store.setBinding("EURUSD", { connectionId: "A", broker: "", platform: "mt5" });
  await open("classic");
  expect(toast.list()).toEqual([]);
  act(() => store.setActiveBroker(account("B")));
  expect(BrokerStore.getState().activeBroker?.id).toBe("A");
  expect(toast.list()[0]?.text).toContain("EURUSD wird auf Broker A");
});

test("beside another account's name for the symbol, the ticket names the account that is disconnected", async () => {
  const store = BrokerStore.getState();
  store.setConnections([{ ...account("A"), state: "stopped" }, account("B")]);
  SymbolGroupStore.getState().setGroupSymbol("blue", "EURUSD.m");
  await open("classic");
  await settle(10_000);
  expect(screen.getByRole("button", { name: "EURUSD" })).toBeTruthy();
  expect(screen.getByText("Verbindung unterbrochen · Broker A")).toBeTruthy();
});

test("says that no account trades the symbol or is connected only after the bridge has started", async () => {
  const states = pushChannel<BridgeLifecycleState>();
  const { bridge } = window.terminal ?? {};
  Object.assign(bridge ?? {}, { getState: async () => ({ state: "starting" }), onState: states.on });
  SymbolGroupStore.getState().setGroupSymbol("blue", "XAUUSD");
  await open("classic");
  expect(screen.getByText("Prüfe, welche Verbindung dieses Symbol handeln kann …")).toBeTruthy();
  act(() => states.send("running"));
  await settle(10_000);
  expect(screen.getByText(/^Keine deiner Verbindungen handelt XAUUSD/)).toBeTruthy();
  act(() => BrokerStore.getState().setConnections([{ ...account("A"), label: "Büro", state: "stopped" }]));
  await settle(10_000);
  expect(screen.getByText("Verbindung unterbrochen")).toBeTruthy();
  expect(screen.getByText("Broker A · Büro")).toBeTruthy();
  const closed = { ...account("A"), label: "Büro", state: "terminal_not_running" };
  act(() => BrokerStore.getState().setConnections([closed]));
  expect(screen.getByText(/^Broker A · Büro: Starte MetaTrader/)).toBeTruthy();
  // The other account may be the one with the symbol, so name it, too.
  act(() => BrokerStore.getState().setConnections([closed, { ...account("B"), state: "stopped" }]));
  expect(screen.getByText(/^Broker A · Büro: Starte MetaTrader/)).toBeTruthy();
  expect(screen.getByText(/^Broker B/)).toBeTruthy();
  // A connected account trades the symbol, but the panel waits until the symbols are loaded again.
  const release = holdSymbolLoad();
  act(() => BrokerStore.getState().setConnectionSymbols("B", ["XAUUSD"]));
  act(() => BrokerStore.getState().setConnections([{ ...account("A"), state: "stopped" }, account("B")]));
  await settle(10_000);
  expect(screen.getByText("Prüfe, welche Verbindung dieses Symbol handeln kann …")).toBeTruthy();
  release();
});

test("without any account it shows demo prices and sends nothing", async () => {
  BrokerStore.getState().resetBrokerAuswahl();
  await open("classic");
  expect(screen.getByText("1.05605")).toBeTruthy();
  expect(buy().disabled).toBe(true);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect(orders).toEqual([]);
});

test("the last price of a closed market can't be traded, but moving prices open the ticket again", async () => {
  isClosed = true;
  serverTicks = [{ symbol: "EURUSD", bid: 1.1, ask: 1.1002 }];
  await open("classic");
  await settle(4000);
  await price(1.1);
  expect(screen.getByText(/Markt geschlossen/)).toBeTruthy();
  expect(buy().textContent).toContain("1.10020");
  expect(buy().disabled).toBe(true);
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  await settle();
  expect(orders).toEqual([]);
  // The server's calendar doesn't know that this broker trades now.
  await price(1.1005);
  await settle(60_000);
  expect(screen.getByText(/\(live\)/)).toBeTruthy();
  fireEvent.click(buy());
  await settle();
  expect(orders).toHaveLength(1);
  await settle(90_000);
  expect(buy().disabled).toBe(true);
});

test.each([
  ["the bridge sends the first new price", () => price(1.12)],
  [
    "the server has a new price",
    async () => {
      serverTicks = { EURUSD: { bid: 1.12, ask: 1.1202 } };
      await settle(8000);
    },
  ],
])("after the market has opened, no order is calculated from Friday's price until %s", async (_, comes) => {
  serverTicks = { EURUSD: { bid: 1.1, ask: 1.1002 } };
  await open("risk");
  await price(1.1);
  showStops();
  isClosed = true;
  await settle(60_000);
  expect(screen.getByText(/Markt geschlossen/)).toBeTruthy();
  isClosed = false;
  await settle(30_000);
  expect(screen.getByText(/Warte auf Live-Preis/)).toBeTruthy();
  act(() => sendEvent("brantel:quick-trade", { side: "buy" }));
  expect([buy().disabled, orders]).toEqual([true, []]);
  await comes();
  await settle(1000);
  expect(screen.getByText(/\(live\)/)).toBeTruthy();
  expect(buy().textContent).toContain("1.12020");
  // A price that doesn't change for hours stays valid while the market is open.
  await settle(60_000);
  expect(buy().disabled).toBe(false);
});

test("the first price counts even if it arrives before the server reports that the market is open", async () => {
  isClosed = true;
  serverTicks = { EURUSD: { bid: 1.1, ask: 1.1002 } };
  await open("classic");
  await settle(60_000);
  await price(1.12);
  serverTicks = { EURUSD: { bid: 1.12, ask: 1.1202 } };
  await settle(5000);
  isClosed = false;
  await settle(60_000);
  expect(buy().textContent).toContain("1.12020");
  expect(buy().disabled).toBe(false);
});
