import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SettingsStore } from "../../state/settings-store";
import { QuickOrderStore } from "../../state/trade-route/quick-order";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { guardPresses } from "../../ui";
import { ChartToolbar } from "./ChartToolbar";

afterEach(cleanup);

const button = (name: RegExp) => screen.getByRole("button", { name });

test("the magnet comes back in the strength it had", () => {
  SettingsStore.getState().setMagnetModus("aus");
  render(<ChartToolbar onCommand={() => {}} />);
  const press = () => {
    fireEvent.click(button(/^Magnet: /));
    return SettingsStore.getState().magnetModus;
  };
  expect([press(), press()]).toEqual(["stark", "aus"]);
  cleanup();
  SettingsStore.getState().setMagnetModus("schwach");
  render(<ChartToolbar onCommand={() => {}} />);
  expect([press(), press()]).toEqual(["aus", "schwach"]);
});

test("a timeframe is chosen by its command, and the menu closes", () => {
  const onCommand = vi.fn();
  render(<ChartToolbar onCommand={onCommand} />);
  fireEvent.click(button(/^Zeitrahmen: /));
  fireEvent.click(button(/^M15$/));
  expect(onCommand).toHaveBeenCalledWith("chart.tf.m15");
  expect(screen.queryByRole("button", { name: "M30" })).toBeNull();
});

test("after a quick trade by mouse, a key that is hit by chance is none; nor is the second click of a double click", () => {
  guardPresses(() => "");
  const onCommand = vi.fn();
  render(<ChartToolbar onCommand={onCommand} />);
  const buy = button(/^Quick Buy$/);
  buy.focus();
  fireEvent.click(buy, { detail: 1 });
  fireEvent.click(buy, { detail: 2 });
  expect(document.activeElement).toBe(document.body);
  expect(onCommand.mock.calls).toEqual([["trade.quickBuy"]]);
  fireEvent.click(button(/^Alle schliessen$/));
  expect(onCommand).toHaveBeenLastCalledWith("trade.closeAll");
});

test("a quick trade says what it trades, and where", () => {
  QuickOrderStore.setState({ order: { symbol: "XAUUSD", account: "Nordwind", lots: { buy: 0.1, sell: null } } });
  render(<ChartToolbar onCommand={() => {}} />);
  expect(button(/^Quick Buy/).dataset.tooltip).toBe("XAUUSD · 0.10 Lot · Nordwind");
  expect(button(/^Quick Sell/).dataset.tooltip).toBe("XAUUSD · Nordwind");
  act(() => QuickOrderStore.setState({ order: null }));
  expect(button(/^Quick Buy$/).dataset.tooltip).toBe("Quick Buy");
});

test("the drawing tool in hand is laid down by a second press", () => {
  render(<ChartToolbar onCommand={() => {}} />);
  fireEvent.click(button(/^Strahl$/));
  expect(ChartToolsStore.getState().drawingTool).toBe("ray");
  // The chip that names the active tool comes behind it.
  fireEvent.click(screen.getAllByRole("button", { name: "Strahl" })[0] as HTMLElement);
  expect(ChartToolsStore.getState().drawingTool).toBe("none");
});
