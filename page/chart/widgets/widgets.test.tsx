import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { BrokerStore } from "../../state/accounts/broker-store";
import type { Connection } from "../../state/types";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import type { ChartOverlayProps } from "../contract";
import { ChartPositionsFilterStore, hiddenConnectionsForGroup } from "../positions-filter-store";
import { ChartPositionsFilterButton } from "./ChartPositionsFilterButton";
import { RightMarginHandle } from "./RightMarginHandle";

// The time scale is 600 px wide, with 10 px for each candle. The price axis lies to the right of it.
const scale = { width: () => 600, options: () => ({ barSpacing: 10 }) };
const chart = {
  panelId: "chart-main",
  group: "blue",
  rightMargin: true,
  chartRef: { current: { timeScale: () => scale, applyOptions: () => {} } },
  containerRef: { current: document.createElement("div") },
  onFrame: (listener: () => void) => {
    listener();
    return () => {};
  },
  requestFrame: () => {},
} as unknown as ChartOverlayProps;

const account = (id: string) => ({ id, broker: id, platform: "mt5", state: "connected" }) as unknown as Connection;

beforeEach(() => {
  ChartToolsStore.setState({ randRechts: 12 });
  ChartPositionsFilterStore.setState({ versteckt: {}, jeGruppe: {} });
  BrokerStore.getState().setConnections(["Nord", "Ost"].map(account));
});
afterEach(cleanup);

test("the user can set the right margin by dragging the handle, and with the arrow keys", () => {
  render(<RightMarginHandle {...chart} />);
  const handle = screen.getByRole("slider");
  const bars = () => ChartToolsStore.getState().randRechts;
  expect(handle.style.translate).toBe("480px");
  fireEvent.pointerDown(handle, { pointerId: 1, clientX: 480 });
  for (const [clientX, expected] of [
    [304, 30],
    [700, 0],
    [-900, 120],
    [550, 5],
  ] as const) {
    fireEvent.pointerMove(window, { pointerId: 1, buttons: 1, clientX });
    expect(bars()).toBe(expected);
  }
  fireEvent.pointerUp(window, { pointerId: 1 });
  fireEvent.pointerMove(window, { pointerId: 1, buttons: 1, clientX: 100 });
  expect(bars()).toBe(5);
  fireEvent.keyDown(handle, { key: "ArrowLeft" });
  expect(bars()).toBe(6);
  fireEvent.keyDown(handle, { key: "ArrowRight" });
  expect(bars()).toBe(5);
});

test("an account is hidden on the charts of one link group only, and the button shows how many are left", () => {
  render(<ChartPositionsFilterButton {...chart} />);
  const button = screen.getByRole("button");
  expect(button.textContent).toBe("Positionen");
  fireEvent.click(button);
  fireEvent.click(screen.getByLabelText("Ost · MT5"));
  expect(button.textContent).toBe("Positionen 1/2");
  const hidden = (group: "blue" | "green") => hiddenConnectionsForGroup(ChartPositionsFilterStore.getState(), group);
  expect([hidden("blue"), hidden("green")]).toEqual([{ Ost: true }, {}]);
  fireEvent.click(screen.getByText("Alle anzeigen"));
  expect(button.textContent).toBe("Positionen");
});
