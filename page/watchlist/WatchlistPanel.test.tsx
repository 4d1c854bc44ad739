import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useOpenChart } from "../chart/open-charts";
import { KiTerminalStore } from "../info/ki/ki-terminal-store";
import { onEvent } from "../state/window-events";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { WatchlistPanel } from "./WatchlistPanel";

const favourites = () => FavoritesStore.getState().symbols;
const list = () => screen.getByRole("grid");
const row = (name: string) => screen.getByRole("row", { name: new RegExp(name) });
const chosen = () => screen.queryByRole("row", { selected: true })?.querySelector("b")?.textContent ?? null;
const press = (key: string, more = {}) => fireEvent.keyDown(list(), { key, ...more });
const { stand } = KiTerminalStore.getState();

beforeEach(() => {
  FavoritesStore.setState({ symbols: ["AUDUSD", "BTCUSD", "CADJPY"] });
  SymbolGroupStore.getState().setPanelGroup("watchlist", "blue");
  SymbolGroupStore.getState().setGroupSymbol("blue", "XAUUSD");
});
afterEach(() => {
  cleanup();
  KiTerminalStore.setState({ stand });
});

test("a click opens the symbol in the linked panels, and keys select, open, move and remove rows", () => {
  render(<WatchlistPanel />);
  const symbol = () => SymbolGroupStore.getState().groupSymbols.blue;
  fireEvent.click(row("BTCUSD"));
  expect([chosen(), symbol()]).toEqual(["BTCUSD", "BTCUSD"]);
  press("ArrowDown");
  expect([chosen(), symbol()]).toEqual(["CADJPY", "BTCUSD"]);
  press("Enter");
  expect(symbol()).toBe("CADJPY");
  press("ArrowUp", { altKey: true });
  expect(favourites()).toEqual(["AUDUSD", "CADJPY", "BTCUSD"]);
  press("ArrowDown", { altKey: true });
  press("ArrowDown", { altKey: true });
  expect(favourites()).toEqual(["AUDUSD", "BTCUSD", "CADJPY"]);
  press("Delete");
  expect([favourites(), chosen()]).toEqual([["AUDUSD", "BTCUSD"], "BTCUSD"]);
  press("Backspace");
  press("Delete");
  expect([favourites(), screen.queryByRole("grid")]).toEqual([[], null]);
});

test("a list without a link group says that a click only selects the row", () => {
  SymbolGroupStore.getState().setPanelGroup("watchlist", "none");
  render(<WatchlistPanel />);
  screen.getByText("Ungekoppelt — Klick ohne Wirkung");
  fireEvent.click(row("BTCUSD"));
  expect([chosen(), SymbolGroupStore.getState().groupSymbols.blue]).toEqual(["BTCUSD", "XAUUSD"]);
});

test.each(["blue", "none"] as const)("a symbol opens in the visible chart (list in group %s)", async (group) => {
  const chart = { panelId: "chart-2", group: "green", symbol: "ETHUSD", timeframe: "H1" } as const;
  renderHook(() => useOpenChart({ ...chart, isSeen: () => true, changeTimeframe: () => {} }));
  SymbolGroupStore.getState().setGroupSymbol("green", "ETHUSD");
  SymbolGroupStore.getState().setPanelGroup("watchlist", group);
  render(<WatchlistPanel />);
  fireEvent.contextMenu(row("BTCUSD"));
  fireEvent.click(await vi.waitFor(() => screen.getByRole("menuitem", { name: "Im Chart öffnen" })));
  expect(SymbolGroupStore.getState().groupSymbols.green).toBe("BTCUSD");
});

test("a symbol that the AI trader watches can be made a favourite, but can't be removed", () => {
  FavoritesStore.setState({ symbols: [] });
  KiTerminalStore.setState({ stand: { ...stand, konto: { symbole: ["EURUSD"] } } });
  render(<WatchlistPanel />);
  fireEvent.click(row("EURUSD"));
  press("Delete");
  fireEvent.click(screen.getByRole("button", { name: "Als eigenen Favoriten setzen" }));
  expect(favourites()).toEqual(["EURUSD"]);
});

test("an empty list has a button that opens the symbol manager", () => {
  FavoritesStore.setState({ symbols: [] });
  const onOpen = vi.fn();
  const stop = onEvent("brantel:open-symbol-manager", onOpen);
  render(<WatchlistPanel />);
  act(() => screen.getByRole("button", { name: "Symbole hinzufügen" }).click());
  expect(onOpen).toHaveBeenCalledOnce();
  stop();
});
