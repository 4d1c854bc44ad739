import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeCallResult } from "../../../src/page-api/types";
import { KiLines } from "../../info/ki/KiLines";
import { EMPTY_KI_STAND } from "../../info/ki/ki-stand";
import { KiTerminalStore } from "../../info/ki/ki-terminal-store";
import { KiWarumStore } from "../../info/ki/ki-warum-store";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { setBridgeDataEnabled } from "../../state/accounts/bridge-data";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost, later, serverOf } from "../../state/test-host";
import { MtLines } from "../../trading/chart-lines/metatrader/MtLines";
import { OrderLines } from "../../trading/chart-lines/metatrader/OrderLines";
import { guardPresses } from "../../ui";
import { AlertsStore } from "../alerts/alerts-store";
import type { ChartOverlayProps } from "../contract";
import { createExchangeRecord } from "../exchange-record";
import { ChartPositionsFilterStore } from "../positions-filter-store";
import { TEST_STYLE } from "../price-chart/test-kit";
import { ChartPriceLines } from "./ChartPriceLines";

const trade = vi.fn<(command: unknown) => Promise<BridgeCallResult>>();
const done: BridgeCallResult = { ok: true, result: { success: true } };

interface Native {
  price: number;
  title: string;
  color: string;
  axisLabelColor: string;
}
const natives = new Map<object, Native>();

// The top of the chart is at the price 3000, and each px is one unit of price.
const series = {
  priceToCoordinate: (price: number) => 3000 - price,
  coordinateToPrice: (y: number) => 3000 - y,
  createPriceLine: (options: Native) => {
    const line = { applyOptions: (next: typeof options) => void natives.set(line, next) };
    natives.set(line, options);
    return line;
  },
  removePriceLine: (line: object) => void natives.delete(line),
};
const candles = document.createElement("div");
const kit = {
  chartElement: () => candles,
  applyOptions: () => {},
  paneSize: () => ({ width: 600, height: 2000 }),
  priceScale: () => ({ width: () => 50 }),
};
const chart = {
  panelId: "chart-main",
  symbol: "XAUUSD",
  digits: 2,
  chartRef: { current: kit },
  seriesRef: { current: series },
  containerRef: { current: document.createElement("div") },
  barsRef: { current: [{ time: 1, open: 2000, high: 2000, low: 2000, close: 2000 }] },
  chartVersion: 1,
  barsTick: 1,
  group: "blue",
  refitPriceAxis: () => {},
  // Call the listener in every frame, as if the chart always changed.
  onFrame: (listener: () => void) => {
    const timer = setInterval(listener, 16);
    return () => clearInterval(timer);
  },
  requestFrame: () => {},
  look: TEST_STYLE,
  exchangeRecord: createExchangeRecord(null, null),
  onPrice: () => () => {},
} as unknown as ChartOverlayProps;

const position = (ticket: string) => ({
  ticket,
  symbol: "XAUUSD",
  type: "buy",
  volume: 0.1 + 0.2,
  openPrice: 1990,
  sl: 1950,
  profit: 12.5,
});
const account = (id: string) => ({ connectionId: id, platform: "mt5", positions: [position(`${id}1`)] });
let accounts: ReturnType<typeof account>[];
let isSilent: boolean;

const noPosition = (id: string) => ({ ...account(id), positions: [] });
const pass = (ms = 20) => act(() => vi.advanceTimersByTimeAsync(ms));
const pill = (id: string) => document.querySelector<HTMLElement>(`[data-price-line="${id}"]`);
const lines = (overlay = chart) => (
  <>
    <MtLines {...overlay} />
    <OrderLines {...overlay} />
    <KiLines {...overlay} />
    <ChartPriceLines {...overlay} />
  </>
);
const show = async () => {
  const view = render(lines());
  await pass();
  return view;
};

beforeEach(async () => {
  ServerAccountsStore.setState({ known: "known" });
  vi.useFakeTimers();
  natives.clear();
  trade.mockReset().mockResolvedValue(done);
  accounts = [account("A"), account("B")];
  isSilent = false;
  const server = serverOf({ "/api/bridge/data": () => (isSilent ? Promise.reject(503) : { connections: accounts }) });
  installHost({
    api: { fetch: server.fetch },
    bridge: {
      trade,
      symbols: async () => ({ ok: true, result: { symbols: [{ name: "XAUUSD", digits: 2 }] } }),
    } as never,
  });
  const connection = { platform: "mt5", broker: "Nordwind", state: "connected", enabled: true, local: true };
  BrokerStore.getState().setConnections(["A", "B"].map((id) => ({ ...connection, id, label: id })));
  setBridgeDataEnabled(true);
});
afterEach(() => {
  cleanup();
  setBridgeDataEnabled(false);
  BrokerStore.getState().resetBrokerAuswahl();
  ChartPositionsFilterStore.getState().alleSichtbarGruppe("blue");
  vi.useRealTimers();
});

test("the mouse wheel zooms the chart even if the pointer is over a pill", async () => {
  await show();
  const zoom = vi.fn();
  candles.addEventListener("wheel", ({ deltaY }) => zoom(deltaY), { once: true });
  fireEvent.wheel(pill("pos-sl-A-A1") as HTMLElement, { deltaY: 120 });
  expect(zoom).toHaveBeenCalledWith(120);
});

const levelOf = (element: HTMLElement) => Number(/\d+\.\d\d/.exec(element.textContent ?? "")?.[0]);
const grab = (element: HTMLElement, pointerId = 1, clientY = 3000 - levelOf(element)) =>
  fireEvent.pointerDown(element, { button: 0, pointerId, clientY });
const moveTo = (element: HTMLElement, price: number, pointerId = 1) =>
  fireEvent.pointerMove(element, { pointerId, clientY: 3000 - price });
/** Releases the pointer. As in a browser, the element then also loses the pointer capture. */
const letGo = (element: HTMLElement, pointerId = 1) => {
  fireEvent.pointerUp(element, { pointerId });
  fireEvent.lostPointerCapture(element, { pointerId });
};

test("a dragged stop-loss is sent once, and stays at its new price until the outcome is known", async () => {
  const outcome = later<BridgeCallResult>();
  trade.mockReturnValue(outcome.promise);
  await show();
  const stop = pill("pos-sl-A-A1") as HTMLElement;
  grab(stop);
  for (const price of [1960, 1970, 1975]) moveTo(stop, price);
  await pass();
  expect(stop.textContent).toBe("SL 1975.00");
  letGo(stop);
  await pass();
  expect(trade).toHaveBeenCalledTimes(1);
  expect(trade.mock.calls[0]?.[0]).toMatchObject({ action: "modify", connection_id: "A", ticket: "A1", sl: 1975 });
  expect(stop.textContent).toBe("SL 1975.00");
  outcome.settle({ ok: false, error: "refused" });
  await pass();
  expect(stop.textContent).toBe("SL 1950.00");
});

test("a pill begins with the account's name if the user currently trades on another account", async () => {
  const { connections, setActiveBroker } = BrokerStore.getState();
  setActiveBroker(connections[1] ?? null);
  await show();
  const textOf = (id: string) => pill(id)?.textContent;
  expect(["pos-entry-A-A1", "pos-sl-A-A1", "pos-sl-B-B1"].map(textOf)).toEqual([
    expect.stringMatching(/^A · Long 0.30 /),
    "A · SL 1950.00",
    "SL 1950.00",
  ]);
});

test("on a chart of another account, the pills of the account that the user trades on are named, too", async () => {
  const { connections, setActiveBroker, setConnections } = BrokerStore.getState();
  setActiveBroker(connections[0] ?? null);
  // Both accounts are at the same broker, so only their ids differ.
  setConnections(connections.map((account) => ({ ...account, label: account.broker })));
  render(lines({ ...chart, brokerBinding: { connectionId: "B", broker: "Nordwind", platform: "mt5" } }));
  await pass();
  expect(["pos-sl-A-A1", "pos-sl-B-B1"].map((id) => pill(id)?.textContent)).toEqual([
    "A · SL 1950.00",
    "B · SL 1950.00",
  ]);
});

test("a press on a pill ends typing, so that Ctrl+Z and the arrow keys no longer change the lots in the ticket", async () => {
  await show();
  render(<input aria-label="Lots" />);
  screen.getByLabelText("Lots").focus();
  grab(pill("pos-sl-A-A1") as HTMLElement);
  expect(document.activeElement).toBe(document.body);
});

test("a press without a move, or with a tiny move, changes nothing", async () => {
  await show();
  const stop = pill("pos-sl-A-A1") as HTMLElement;
  grab(stop);
  letGo(stop);
  grab(stop, 1, 3000 - 1944);
  moveTo(stop, 1946);
  letGo(stop);
  grab(stop);
  moveTo(stop, 1960);
  moveTo(stop, 1950);
  letGo(stop);
  await pass();
  expect(trade).not.toHaveBeenCalled();
});

test("a pill that isn't at its line can be dragged too, and the line moves as far as the pointer", async () => {
  trade.mockResolvedValue({ ok: false, error: "refused" });
  await show();
  const stop = pill("pos-sl-A-A1") as HTMLElement;
  grab(stop, 1, 3000 - 1930);
  moveTo(stop, 1938);
  letGo(stop);
  await pass();
  expect(trade.mock.calls).toMatchObject([[{ ticket: "A1", sl: 1958 }]]);
});

test("a drag changes the position that it began with, even if the list of positions changes meanwhile", async () => {
  await show();
  const stop = pill("pos-sl-B-B1") as HTMLElement;
  grab(stop);
  moveTo(stop, 1970);
  accounts = [noPosition("A"), { ...account("B"), positions: [position("B0"), { ...position("B1"), sl: 1940 }] }];
  await pass(2000);
  expect(pill("pos-sl-A-A1")).toBeNull();
  expect(stop.textContent).toBe("SL 1970.00");
  letGo(stop);
  await pass();
  expect(trade.mock.calls).toMatchObject([[{ connection_id: "B", ticket: "B1", sl: 1970 }]]);
});

test("a drag is cancelled when its position or its chart disappears", async () => {
  const { rerender } = await show();
  const stop = pill("pos-sl-A-A1") as HTMLElement;
  grab(stop);
  moveTo(stop, 1970);
  rerender(lines({ ...chart, chartVersion: 2 }));
  moveTo(stop, 1975);
  letGo(stop);
  await pass();
  expect(stop.textContent).toBe("SL 1950.00");

  grab(stop);
  moveTo(stop, 1970);
  accounts = [noPosition("A"), account("B")];
  await pass(2000);
  accounts = [account("A"), account("B")];
  await pass(2000);
  letGo(pill("pos-sl-A-A1") as HTMLElement);
  await pass();
  expect(trade).not.toHaveBeenCalled();
});

test("a level returns to its old price if it is dropped outside of the price pane, or after Escape", async () => {
  await show();
  const stop = pill("pos-sl-A-A1") as HTMLElement;
  grab(stop);
  moveTo(stop, 900);
  fireEvent.pointerUp(stop, { pointerId: 1, clientY: 2100 });
  // The pill is far above its line, so the line leaves the pane while the pointer is still in it.
  grab(stop, 1, 500);
  moveTo(stop, 1500);
  letGo(stop);
  grab(stop);
  moveTo(stop, 1970);
  fireEvent.keyDown(window, { key: "Escape" });
  letGo(stop);
  // The system cancels the pointer.
  grab(stop);
  moveTo(stop, 1970);
  fireEvent.pointerCancel(stop, { pointerId: 1 });
  await pass();
  expect(trade).not.toHaveBeenCalled();
  expect(stop.textContent).toBe("SL 1950.00");
});

test("a double click on a position's ✕ only asks, and a third click closes the position", async () => {
  guardPresses(() => "");
  await show();
  const button = pill("pos-entry-A-A1")?.querySelector("button") as HTMLElement;
  fireEvent.click(button, { detail: 1 });
  fireEvent.click(button, { detail: 2 });
  await pass();
  expect(trade).not.toHaveBeenCalled();
  expect(button.textContent).toContain("Schliessen?");
  fireEvent.click(button, { detail: 3 });
  await pass();
  expect(trade.mock.calls).toMatchObject([[{ action: "close", ticket: "A1" }]]);
});

test("a second finger neither moves nor ends the drag of the first finger", async () => {
  await show();
  const [first, second] = [pill("pos-sl-A-A1"), pill("pos-sl-B-B1")] as [HTMLElement, HTMLElement];
  grab(first);
  moveTo(first, 1970);
  grab(second, 2);
  moveTo(second, 1900, 2);
  letGo(second, 2);
  await pass();
  expect(trade).not.toHaveBeenCalled();
  moveTo(first, 1975);
  letGo(first);
  await pass();
  expect(trade.mock.calls).toMatchObject([[{ connection_id: "A", sl: 1975 }]]);
});

test("hidden accounts stay hidden during a drag, and a drag is cancelled if its account gets hidden", async () => {
  ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "B", false);
  await show();
  const stop = pill("pos-sl-A-A1") as HTMLElement;
  grab(stop);
  moveTo(stop, 1970);
  await pass();
  expect(pill("pos-sl-B-B1")).toBeNull();
  expect(natives.size).toBe(2);

  act(() => ChartPositionsFilterStore.getState().setSichtbarGruppe("blue", "A", false));
  letGo(stop);
  await pass();
  expect(natives.size).toBe(0);
  expect(trade).not.toHaveBeenCalled();
});

test("a position is closed by a second click on the same pill within 4 s, and the question names the account", async () => {
  await show();
  const close = (id: string) => {
    const button = pill(`pos-entry-${id}`)?.querySelector("button") as HTMLElement;
    fireEvent.click(button);
    return button;
  };
  expect(close("A-A1").textContent).toBe("Schliessen? Nordwind · A");
  close("B-B1");
  expect(close("A-A1").textContent).toBe("Schliessen? Nordwind · A");
  await pass(4000);
  expect(screen.queryByText(/^Schliessen\?/)).toBeNull();
  close("A-A1");
  expect(trade).not.toHaveBeenCalled();
  close("A-A1");
  await pass();
  expect(trade.mock.calls).toMatchObject([[{ action: "close", ticket: "A1" }]]);
});

test("an alert that is dragged to the other side of the market price changes its direction", async () => {
  const id = AlertsStore.getState().addAlert("XAUUSD", 2050, "above");
  await show();
  const alert = pill(`alert-${id}`) as HTMLElement;
  grab(alert);
  moveTo(alert, 1980);
  letGo(alert);
  expect(AlertsStore.getState().alerts).toMatchObject([{ price: 1980, direction: "below" }]);
  fireEvent.click(alert.querySelector("button") as HTMLElement);
  expect(AlertsStore.getState().alerts).toEqual([]);
});

test("an alert says if no account provides prices for it", async () => {
  const id = AlertsStore.getState().addAlert("XAUUSD", 2050, "above");
  await show();
  const text = () => pill(`alert-${id}`)?.textContent;
  await pass(3000);
  expect(text()).toBe("Alert ▲ 2050.00");
  act(() => BrokerStore.setState({ connections: [], activeBroker: null, symbolNameSet: new Set() }));
  await pass(3000);
  expect(text()).toBe("Alert ▲ (unbeobachtet) 2050.00");
});

test("the axis labels of alerts are hollow, those of positions are filled, and none repeats the pill's text", async () => {
  AlertsStore.getState().addAlert("XAUUSD", 2050, "above");
  await show();
  const look = (price: number) => {
    const line = [...natives.values()].find((native) => native.price === price);
    return { title: line?.title, isFilled: line?.axisLabelColor === line?.color };
  };
  expect(look(2050)).toEqual({ title: "", isFilled: false });
  expect(look(1990)).toEqual({ title: "", isFilled: true });
  expect(look(1950)).toEqual({ title: "", isFilled: true });
});

test("the stop-out price is shown only while the account's current data is known", async () => {
  accounts = [{ ...account("A"), account: { equity: 1000, margin: 400 } } as never];
  await show();
  const isTold = () => [...natives.values()].some(({ price }) => price === 1360) || pill("stopout-est") !== null;
  await pass(100);
  expect(isTold()).toBe(true);
  isSilent = true;
  await pass(20_000);
  expect([isTold(), pill("pos-entry-A-A1") !== null]).toEqual([false, true]);
});

test("the AI trader's positions in the symbol are shown with their profits, and a click explains them", async () => {
  const held = {
    id: "7",
    symbol: "XAUUSD",
    richtung: "short",
    menge: 2,
    entryPreis: 2020,
    sl: 2080,
    tp: 1900,
    modus: "papier",
  } as const;
  const positionen = [held, { ...held, id: "8", symbol: "BTCUSD" }, { ...held, id: "9", entryPreis: null }];
  // The account trades with real money by now, but the position was opened on paper.
  KiTerminalStore.setState({ stand: { ...EMPTY_KI_STAND, konto: { modus: "live" }, positionen } });
  await show();
  const texts = [...document.querySelectorAll('[data-price-line^="ki-"]')].map((each) => each.textContent);
  expect(texts).toEqual([
    "KI Papier Short 2020.00 · +40.00 USD · ?",
    "KI SL 2080.00 · −120 USD",
    "KI TP 1900.00 · +240 USD",
  ]);
  fireEvent.click(screen.getByText(/^KI Papier/));
  expect(KiWarumStore.getState().offenId).toBe("7");
  // After a failed request, nobody knows whether the position is still open.
  act(() => KiTerminalStore.setState({ ladeFehler: true }));
  await pass();
  screen.getByText("KI Papier Short 2020.00 (Stand veraltet) · ?");
  KiTerminalStore.setState({ stand: EMPTY_KI_STAND, ladeFehler: false });
});
