import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { sendEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { DrawingsStore } from "../drawings/drawings-store";
import { usePanelRefs } from "./panel-refs";
import { usePanelLife } from "./use-panel-life";

test("all drawings that are seen can be cleared, also those of a chart that was closed, and come back with one step", () => {
  SymbolGroupStore.setState({ panelGroups: { open: "blue", closed: "blue", other: "red" } });
  const { addDrawing, rueckgaengig } = DrawingsStore.getState();
  for (const panelId of ["open", "closed", "other"])
    addDrawing({ type: "horizontal", panelId, symbol: "XAUUSD", points: [{ time: 1, price: 1 }], color: "#ffffff" });
  const owners = () => DrawingsStore.getState().drawings.map(({ panelId }) => panelId);
  renderHook(() => usePanelLife(usePanelRefs(), "open", "XAUUSD"));
  sendEvent("brantel:clear-drawings");
  expect(owners()).toEqual(["other"]);
  rueckgaengig();
  expect(owners()).toEqual(["open", "closed", "other"]);
});
