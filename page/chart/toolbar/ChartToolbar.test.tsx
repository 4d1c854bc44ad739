import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SettingsStore } from "../../state/settings-store";
import { QuickOrderStore } from "../../state/trade-route/quick-order";
import { ChartToolsStore } from "../../state/workspace/chart-tools-store";
import { guardPresses } from "../../ui";
import { ChartToolbar } from "./ChartToolbar";

afterEach(cleanup);

const button = (name: RegExp) => screen.getByRole("button", { name });

test("switching the magnet on again restores its last strength", () => {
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

test("choosing a timeframe sends a command and closes the menu", () => {
  const onCommand = vi.fn();
  render(<ChartToolbar onCommand={onCommand} />);
  fireEvent.click(button(/^Zeitrahmen: /));
  fireEvent.click(button(/^M15$/));
  expect(onCommand).toHaveBeenCalledWith("chart.tf.m15");
  expect(screen.queryByRole("button", { name: "M30" })).toBeNull();
});

test("after a quick trade by mouse, neither a key press nor the second click of a double click trades again", () => {
  guardPresses(() => "");
  const onCommand = vi.fn();
  render(<ChartToolbar onCommand={onCommand} />);
  const buy = button(/^Quick Buy$/);
  buy.focus();
  fireEvent.mouseDown(buy);
  fireEvent.click(buy, { detail: 1 });
  fireEvent.click(buy, { detail: 2 });
  expect(document.activeElement).toBe(document.body);
  expect(onCommand.mock.calls).toEqual([["trade.quickBuy"]]);
  fireEvent.click(button(/^Alle schliessen$/));
  expect(onCommand).toHaveBeenLastCalledWith("trade.closeAll");
});

test("the tooltip of a quick trade button names the symbol, the size and the account", () => {
  QuickOrderStore.setState({ order: { symbol: "XAUUSD", account: "Nordwind", lots: { buy: 0.1, sell: null } } });
  render(<ChartToolbar onCommand={() => {}} />);
  expect(button(/^Quick Buy/).dataset.tooltip).toBe("XAUUSD · 0.10 Lot · Nordwind");
  expect(button(/^Quick Sell/).dataset.tooltip).toBe("XAUUSD · Nordwind");
  act(() => QuickOrderStore.setState({ order: null }));
  expect(button(/^Quick Buy$/).dataset.tooltip).toBe("Quick Buy");
});

test("a second press on the active drawing tool switches it off", () => {
  render(<ChartToolbar onCommand={() => {}} />);
  fireEvent.click(button(/^Strahl$/));
  expect(ChartToolsStore.getState().drawingTool).toBe("ray");
  // The first match is the button of the tool. The second one is the chip that names the active tool.
  fireEvent.click(screen.getAllByRole("button", { name: "Strahl" })[0] as HTMLElement);
  expect(ChartToolsStore.getState().drawingTool).toBe("none");
});
