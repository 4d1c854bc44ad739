import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { onEvent } from "../../state/window-events";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { AlertsStore } from "../alerts/alerts-store";
import type { ChartOverlayProps } from "../contract";
import { ChartContextMenu } from "./ChartContextMenu";

const container = document.createElement("div");
const openDialog = vi.fn();
let priceUnderPointer: number | null;
const orders: unknown[] = [];

const chart = {
  panelId: "chart-main",
  symbol: "XAUUSD",
  digits: 2,
  containerRef: { current: container },
  chartRef: { current: { paneSize: () => ({ height: 400 }) } },
  seriesRef: { current: { coordinateToPrice: () => priceUnderPointer } },
  barsRef: { current: [{ close: 2000 }] },
  crypto: { connected: false, exchangeId: null },
  openDialog,
} as unknown as ChartOverlayProps;

const bitcoin = { symbol: "BTCUSD", crypto: { connected: true, exchangeId: "bitget" } } as ChartOverlayProps;
const items = () => screen.queryAllByRole("menuitem").map(({ textContent }) => textContent);

function rightClick(price: number | null, more: Partial<ChartOverlayProps> = {}, clientY = 100) {
  priceUnderPointer = price;
  render(<ChartContextMenu {...chart} {...more} />);
  fireEvent.contextMenu(container, { clientX: 50, clientY });
}

let stopListening = () => {};
beforeEach(() => {
  document.body.append(document.createElement("div"));
  document.body.lastElementChild?.append(container);
  AlertsStore.setState({ alerts: [] });
  orders.length = 0;
  setCryptoCatalogue([], ["BTCUSDT"], "bitget");
  stopListening = onEvent("brantel:chart-order", (order) => orders.push(order));
});
afterEach(() => {
  cleanup();
  stopListening();
  clearCryptoCatalogue();
  ChartToolsStore.setState({ drawingTool: "none" });
});

test.each([
  [2345.678, 2, "2345.68", 2345.68],
  [1.0834567, 5, "1.08346", 1.08346],
  [0.0812, 4, "0.0812", 0.0812],
  [0.0000123, 6, "0.000012", 0.000012],
])("an alert at %d on a chart with %d decimals is set at %s", (price, digits, text, level) => {
  rightClick(price, { digits });
  expect(items()).toEqual([`Alert bei ${text} setzen`, "Chart-Einstellungen …"]);
  fireEvent.click(screen.getByText(`Alert bei ${text} setzen`));
  expect(AlertsStore.getState().alerts).toMatchObject([{ price: level, direction: level > 2000 ? "above" : "below" }]);
  expect(items()).toEqual([]);
});

test("the menu offers orders at the clicked price if an exchange trades the symbol", () => {
  for (const [name, seite] of [
    [/^Kauf-Order/, "long"],
    [/^Verkauf-Order/, "short"],
    [/^Position hier schliessen/, "schliessen"],
  ] as const) {
    rightClick(60_000.5, { ...bitcoin, digits: 1 });
    expect(items()).toHaveLength(5);
    fireEvent.click(screen.getByText(name));
    expect(orders.pop()).toEqual({ panelId: "chart-main", seite, preis: 60_000.5 });
    cleanup();
  }
});

test.each<[string, () => void]>([
  ["at a negative price", () => rightClick(-3)],
  ["on a chart without candles", () => rightClick(null)],
  ["in the pane of an indicator", () => rightClick(1800, {}, 450)],
  [
    "while a drawing tool is active",
    () => {
      ChartToolsStore.setState({ drawingTool: "fib" });
      rightClick(2000);
    },
  ],
])("no menu opens %s", (_, click) => {
  click();
  expect(items()).toEqual([]);
});

test("releasing the right mouse button doesn't choose a menu item", () => {
  rightClick(2000);
  fireEvent.pointerUp(screen.getByText(/^Alert bei/), { button: 2 });
  expect([items().length, AlertsStore.getState().alerts]).toEqual([2, []]);
});

test("a press outside closes the menu, even if the pressed element stops the event", () => {
  rightClick(2000);
  const pill = document.body.appendChild(document.createElement("button"));
  pill.addEventListener("pointerdown", (event) => event.stopPropagation());
  fireEvent.pointerDown(pill);
  expect(items()).toEqual([]);
});

test("the menu closes when the chart changes to another symbol", () => {
  priceUnderPointer = 2000;
  const view = render(<ChartContextMenu {...chart} />);
  fireEvent.contextMenu(container, { clientX: 50, clientY: 100 });
  expect(items()).toHaveLength(2);
  view.rerender(<ChartContextMenu {...chart} symbol="EURUSD" />);
  expect(items()).toEqual([]);
});
