import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { sendEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { DrawingsStore } from "../drawings/drawings-store";
import { usePanelRefs } from "./panel-refs";
import { usePanelLife } from "./use-panel-life";

test("all drawings that are seen can be cleared, also those of a chart that was closed, and no others", () => {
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
