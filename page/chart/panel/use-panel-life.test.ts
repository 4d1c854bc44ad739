import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { sendEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { DrawingsStore } from "../drawings/drawings-store";
import { installDrawingUndoHotkeys } from "../drawings/undo-hotkeys";
import { usePanelRefs } from "./panel-refs";
import { usePanelLife } from "./use-panel-life";

test("clearing a chart removes all drawings that it shows, including those of closed charts, and no others", () => {
  SymbolGroupStore.setState({ panelGroups: { open: "blue", closed: "blue", other: "red" } });
  const { addDrawing, rueckgaengig } = DrawingsStore.getState();
  for (const symbol of ["XAUUSD", "BTCUSD"])
    for (const panelId of ["open", "closed", "other"])
      addDrawing({ type: "horizontal", panelId, symbol, points: [{ time: 1, price: 1 }], color: "#ffffff" });
  const left = () => DrawingsStore.getState().drawings.map(({ panelId, symbol }) => `${panelId} ${symbol}`);
  const all = left();
  renderHook(() => usePanelLife(usePanelRefs(), "open", "XAUUSD"));
  sendEvent("brantel:clear-drawings");
  expect(left()).toEqual(["other XAUUSD", "open BTCUSD", "closed BTCUSD", "other BTCUSD"]);
  rueckgaengig();
  expect(left()).toEqual(all);
});

test("clearing the drawings keeps those of a chart behind another tab", () => {
  DrawingsStore.setState({ drawings: [] });
  const points = [{ time: 1, price: 1 }];
  DrawingsStore.getState().addDrawing({
    type: "horizontal",
    panelId: "behind",
    symbol: "BTCUSD",
    points,
    color: "#fff",
  });
  const container = document.createElement("div");
  renderHook(() => {
    const refs = usePanelRefs();
    refs.containerRef.current = container;
    usePanelLife(refs, "behind", "BTCUSD");
  });
  const left = () => DrawingsStore.getState().drawings.length;
  sendEvent("brantel:clear-drawings");
  expect(left()).toBe(1);
  document.body.append(container);
  sendEvent("brantel:clear-drawings");
  expect(left()).toBe(0);
  container.remove();
});

test("Ctrl+Z undoes only changes of drawings that a visible chart shows", () => {
  installDrawingUndoHotkeys();
  DrawingsStore.setState({ drawings: [], vergangenheit: [] });
  const points = [{ time: 1, price: 1 }];
  DrawingsStore.getState().addDrawing({
    type: "horizontal",
    panelId: "alone",
    symbol: "XAUUSD",
    points,
    color: "#fff",
  });
  const container = document.createElement("div");
  const show = ({ symbol }: { symbol: string }) => {
    const refs = usePanelRefs();
    refs.containerRef.current = container;
    usePanelLife(refs, "alone", symbol);
  };
  const { rerender } = renderHook(show, { initialProps: { symbol: "EURUSD" } });
  const undo = () =>
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "z", ctrlKey: true, bubbles: true }));
  document.body.append(container);
  undo();
  expect(DrawingsStore.getState().drawings).toHaveLength(1);
  rerender({ symbol: "XAUUSD" });
  container.remove();
  undo();
  expect(DrawingsStore.getState().drawings).toHaveLength(1);
  document.body.append(container);
  undo();
  expect(DrawingsStore.getState().drawings).toEqual([]);
});
