import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeConnection, BridgeStatusSnapshot } from "../../src/page-api/types";
import { BrokerStore } from "../state/accounts/broker-store";
import { resetConnectionMemory } from "../state/accounts/connections";
import { placeholderSymbol } from "../state/accounts/symbols/read-symbols";
import { startBrokerContext } from "../state/broker-context/broker-context";
import { SettingsStore } from "../state/settings-store";
import { installHost, pushChannel, serverOf } from "../state/test-host";
import { saveTradeChoice } from "../state/trade-choices";
import { forgetPanel } from "../state/trade-route/forget-panel";
import { TradeSourceStore } from "../state/trade-route/trade-source-store";
import { showInPanel } from "../state/workspace/panel-links";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { guardPresses, toast } from "../ui";
import { TradePanel } from "./TradePanel";

const status = pushChannel<BridgeStatusSnapshot>();
const local = (id: string, state = "connected"): BridgeConnection => ({
  id,
  label: `Local ${id}`,
  platform: "mt5",
  state,
  enabled: true,
});
let connections: BridgeConnection[];
let names: string[];
let end: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  connections = [];
  names = ["XAUUSD", "EURUSD"];
  const far = { connectionId: "far", platform: "mt5", broker: "Far", status: "connected" };
  installHost({
    api: serverOf({
      "/api/bridge/data": () => ({ connected: true, connections: [far] }),
    }),
    bridge: {
      getStatus: async () => ({ connections: [...connections] }),
      onStatus: status.on,
      symbols: async () => ({ ok: true, result: { symbols: names.map(placeholderSymbol) } }),
    },
  });
  SymbolGroupStore.getState().setGroupSymbol("blue", "XAUUSD");
  begin();
});
afterEach(() => {
  leave();
  forgetPanel("trade");
  vi.useRealTimers();
});

function begin() {
  const stop = startBrokerContext();
  render(<TradePanel />);
  end = stop;
}
function leave() {
  cleanup();
  end();
  resetConnectionMemory();
  BrokerStore.getState().resetBrokerAuswahl();
}
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const arrive = async (...now: BridgeConnection[]) => {
  connections = now;
  status.send({ connections });
  await pass(2000);
};
const active = () => BrokerStore.getState().activeBroker?.id;
const question = () => screen.queryByText(/Über welche Verbindung/);

test.each([0, 1500, 6000, 20_000])("a bridge that connects %i ms late leads to the same account", async (late) => {
  await pass(late);
  await arrive(local("near"));
  expect(active()).toBe("near");
  expect(question()).toBeTruthy();
  leave();

  // The user signs out and in again.
  connections = [];
  begin();
  await pass(late);
  await arrive(local("near"));
  expect(active()).toBe("near");
});

test("the first of two local accounts becomes active, even if it connects last", async () => {
  await arrive(local("a", "starting"), local("b"));
  expect(active()).toBe("b");
  await pass(30_000);
  await arrive(local("a"), local("b"));
  expect(active()).toBe("a");
  // A short outage of a connected account changes nothing.
  await arrive(local("a", "reconnecting"), local("b"));
  expect(active()).toBe("a");
});

test.each([
  ["a click in the ticket", () => fireEvent.pointerDown(screen.getByRole("textbox", { name: /Lot/ }))],
  ["a key press in the ticket", () => fireEvent.keyDown(screen.getByRole("textbox", { name: /Lot/ }), { key: "1" })],
  ["a change of the symbol", () => SymbolGroupStore.getState().setGroupSymbol("blue", "EURUSD")],
])("after %s, the ticket keeps its account when another account connects", async (_, touch) => {
  SettingsStore.getState().setTradeMode("classic");
  await pass(6000);
  expect(active()).toBe("far");
  act(touch);
  await pass(100);
  await arrive(local("near"));
  expect([active(), question()]).toEqual(["far", null]);
  screen.getByText("Konto bleibt");

  fireEvent.click(screen.getByRole("button", { name: "Konto wechseln" }));
  await pass(2000);
  fireEvent.click(screen.getByRole("button", { name: /^Local near/ }));
  await pass(100);
  expect(active()).toBe("near");
  expect(screen.queryByText("Konto bleibt")).toBeNull();
});

test("an account that the user chose stays active when another account connects", async () => {
  await pass(6000);
  const { connections: listed, setActiveBroker } = BrokerStore.getState();
  act(() => setActiveBroker(listed.find(({ id }) => id === "far") ?? null));
  await arrive(local("near"));
  expect(active()).toBe("far");
});

test("a ticket that kept its account follows the user's choice, and asks while that account is disconnected", async () => {
  SettingsStore.getState().setTradeMode("classic");
  await pass(6000);
  fireEvent.pointerDown(screen.getByRole("textbox", { name: /Lot/ }));
  await arrive(local("near"));
  expect(question()).toBeNull();
  const { setBinding, clearBinding } = BrokerStore.getState();
  act(() => setBinding("XAUUSD", { connectionId: "near", broker: "Local near", platform: "mt5" }));
  await pass(100);
  expect(active()).toBe("near");
  await arrive(local("near", "reconnecting"));
  expect(question()).toBeTruthy();
  act(() => clearBinding("XAUUSD"));
});

test("a ticket that kept its account follows the user's later choice of another account", async () => {
  SettingsStore.getState().setTradeMode("classic");
  await pass(6000);
  fireEvent.pointerDown(screen.getByRole("textbox", { name: /Lot/ }));
  await arrive(local("near"));
  const { connections: listed, setActiveBroker } = BrokerStore.getState();
  act(() => setActiveBroker(listed.find(({ id }) => id === "near") ?? null));
  await pass(6000);
  expect(active()).toBe("near");
});

test("if the user chooses an account that the ticket doesn't follow, a message offers to trade the symbol there", async () => {
  await arrive(local("near"));
  const { connections: listed, setActiveBroker, setBinding } = BrokerStore.getState();
  act(() => setBinding("XAUUSD", { connectionId: "near", broker: "Local near", platform: "mt5" }));
  await pass(100);
  act(() => setActiveBroker(listed.find(({ id }) => id === "far") ?? null));
  expect(active()).toBe("near");
  const messages = () => toast.list().filter(({ text }) => text === "XAUUSD wird auf Local near gehandelt.");
  await pass(60_000);
  const [message] = messages();
  expect(message?.action?.label).toBe("XAUUSD auf Far handeln");
  act(() => message?.action?.onClick());
  await pass(100);
  expect([active(), messages()]).toEqual(["far", []]);
});

test("the message offers no other account while a chart marked 'trade here' decides on the account", async () => {
  await arrive(local("a"), local("b"));
  const { setTradeHere, setViewSourceOverride, clearPanel } = TradeSourceStore.getState();
  act(() => {
    setTradeHere("chart-main", true);
    setViewSourceOverride("chart-main", "a");
  });
  await pass(100);
  const { connections: listed, setActiveBroker } = BrokerStore.getState();
  act(() => setActiveBroker(listed.find(({ id }) => id === "b") ?? null));
  await pass(100);
  expect(active()).toBe("a");
  expect(toast.list().map(({ text, action }) => [text, action])).toEqual([
    ["XAUUSD wird auf Local a gehandelt.", undefined],
  ]);
  clearPanel("chart-main");
});

test.each([
  ["a chart with a chosen account is marked 'trade here'", "trade", "a", "Local a"],
  ["a chart that follows the ticket's account is marked", "trade", null, "Local b"],
  ["a chart of another link group is marked", "trade-2", "a", "Local b"],
])(
  "after a start, the message offers the account of the last answer if the ticket can change to it: %s",
  async (...each) => {
    const [, ticket, source, expected] = each;
    cleanup();
    await arrive(local("a"), local("b"));
    const { setTradeHere, setViewSourceOverride, clearPanel } = TradeSourceStore.getState();
    setTradeHere("chart-main", true);
    setViewSourceOverride("chart-main", source);
    showInPanel(ticket, "XAUUSD", { connectionId: "a", broker: "Local a", platform: "mt5" });
    saveTradeChoice(ticket, "XAUUSD", "b");
    render(<TradePanel panelId={ticket} />);
    await pass(100);
    const [message] = toast.list();
    expect(message?.text).toBe("XAUUSD wird auf Local a gehandelt.");
    act(() => message?.action?.onClick());
    await pass(100);
    screen.getByRole("heading", { name: expected });
    expect(message?.action?.label).toBe(expected === "Local b" ? "XAUUSD auf Local b handeln" : undefined);
    for (const id of ["chart-main", ticket]) clearPanel(id);
    forgetPanel(ticket);
  },
);

test("the message also appears if the chosen account opens another symbol that the user trades on a third account", async () => {
  await arrive(local("a"), local("b"), local("c"));
  const { connections: listed, setActiveBroker, setBinding } = BrokerStore.getState();
  for (const [symbol, connectionId] of [
    ["XAUUSD", "a"],
    ["EURUSD", "b"],
  ] as const)
    act(() => setBinding(symbol, { connectionId, broker: `Local ${connectionId}`, platform: "mt5" }));
  await pass(100);
  act(() => {
    setActiveBroker(listed.find(({ id }) => id === "c") ?? null);
    SymbolGroupStore.getState().setGroupSymbol("blue", "EURUSD");
  });
  await pass(100);
  expect(active()).toBe("b");
  expect(toast.list().map(({ text }) => text)).toEqual(["EURUSD wird auf Local b gehandelt."]);
});

test("the ticket uses no other account while that of the chart marked 'trade here' is disconnected or not listed", async () => {
  await arrive(local("a"), local("b"));
  const { setBinding } = BrokerStore.getState();
  act(() => {
    setBinding("XAUUSD", { connectionId: "a", broker: "Local a", platform: "mt5" });
    TradeSourceStore.getState().setTradeHere("chart-main", true);
    TradeSourceStore.getState().setViewSourceOverride("chart-main", "b");
  });
  await pass(100);
  expect([active(), question()]).toEqual(["b", null]);
  for (const now of [[local("b", "reconnecting")], []]) {
    await arrive(local("a"), ...now);
    expect(question()).toBeTruthy();
  }
  await arrive(local("a"), local("b"));
  expect([active(), question()]).toEqual(["b", null]);
  TradeSourceStore.getState().clearPanel("chart-main");
});

test.each([
  ["the account chosen for the symbol", () => {}],
  [
    "the account of the chart marked 'trade here'",
    () => {
      TradeSourceStore.getState().setTradeHere("chart-main", true);
      TradeSourceStore.getState().setViewSourceOverride("chart-main", "a");
    },
  ],
])("an answer given while %s was disconnected counts until the user chooses another account", async (_, mark) => {
  await arrive(local("a"), local("b"));
  const choose = () => showInPanel("trade", "XAUUSD", { connectionId: "a", broker: "Local a", platform: "mt5" });
  act(choose);
  act(mark);
  await pass(100);
  await arrive(local("a", "reconnecting"), local("b"));
  fireEvent.click(screen.getByRole("button", { name: /^Local b/ }));
  await pass(100);
  expect(active()).toBe("b");
  await arrive(local("a"), local("b"));
  expect([active(), question()]).toEqual(["b", null]);
  // The panel is rendered again, as after its tab was in the background.
  cleanup();
  render(<TradePanel />);
  await pass(100);
  expect(active()).toBe("b");
  // The account of the answer is disconnected for a while, too.
  await arrive(local("a"), local("b", "reconnecting"));
  expect(question()).toBeTruthy();
  await arrive(local("a"), local("b"));
  expect(active()).toBe("b");
  act(choose);
  await pass(100);
  expect(active()).toBe("a");
  TradeSourceStore.getState().clearPanel("chart-main");
});

test("a ticket can always leave a link group, even if no account trades the group's symbol", async () => {
  await arrive(local("near"));
  const asks: boolean[] = [];
  for (const colour of ["Blau", "Grün", "Rot", "Gelb", "Ungekoppelt"]) {
    asks.push(question() !== null);
    fireEvent.click(screen.getByRole("button", { name: `Sync-Gruppe ${colour}` }));
    await pass(6000);
  }
  // No account here trades the symbols of the green and yellow groups, BTCUSD and NAS100.
  expect(asks).toEqual([true, false, true, false, true]);
  screen.getByRole("button", { name: "Sync-Gruppe Blau" });
});

test("a chart marked 'trade here' doesn't affect a ticket if neither is in a link group", async () => {
  const { setPanelGroup } = SymbolGroupStore.getState();
  cleanup();
  for (const id of ["trade-2", "chart-2"]) setPanelGroup(id, "none");
  await arrive(local("a"), local("b"));
  showInPanel("trade-2", "XAUUSD", { connectionId: "a", broker: "Local a", platform: "mt5" });
  render(<TradePanel panelId="trade-2" />);
  await arrive(local("a", "reconnecting"), local("b"));
  fireEvent.click(screen.getByRole("button", { name: /^Local b/ }));
  act(() => TradeSourceStore.getState().setTradeHere("chart-2", true));
  await arrive(local("a"), local("b"));
  screen.getByRole("heading", { name: "Local b" });
  // After "choose another account", the ticket returns to the account that was chosen for the symbol.
  fireEvent.click(screen.getByRole("button", { name: "Konto wechseln" }));
  await pass(100);
  screen.getByRole("heading", { name: "Local a" });
  TradeSourceStore.getState().clearPanel("chart-2");
  setPanelGroup("chart-2", "green");
});

test("if another account's button appears under a resting pointer, it can be pressed only after the pointer has moved", async () => {
  const first = () => screen.getAllByRole("button", { name: /^Local/ })[0] as Element;
  const mouse = { pointerType: "mouse", pointerId: 1, bubbles: true, cancelable: true };
  document.elementFromPoint = () => screen.queryAllByRole("button", { name: /^Local/ })[0] ?? null;
  guardPresses(() => "");
  await arrive(local("1"), local("2"), local("3"));
  fireEvent.pointerMove(first(), { ...mouse, clientX: 9 });
  await arrive();
  expect(question()).toBeNull();
  await arrive(local("2"), local("3"));
  for (const [clientX, isPressed] of [
    [9, false],
    [50, true],
  ] as const) {
    fireEvent.pointerDown(first(), { ...mouse, clientX });
    fireEvent(first(), new PointerEvent("click", { ...mouse, detail: 1 }));
    await pass(1000);
    expect(question() === null).toBe(isPressed);
  }
});

test("if the accounts have the symbol under another name, one press changes the ticket to that name", async () => {
  names = ["XAUUSD.m", "EURUSD.m"];
  await arrive(local("near"));
  await pass(6000);
  fireEvent.click(screen.getByRole("button", { name: "XAUUSD.m" }));
  await pass(2000);
  expect(SymbolGroupStore.getState().groupSymbols.blue).toBe("XAUUSD.m");
  expect(question()).toBeTruthy();
});
