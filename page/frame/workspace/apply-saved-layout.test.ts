import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { applySavedLayout } from "./apply-saved-layout";
import { keepFormerArrangement, noteBuilt } from "./former-arrangement";
import { FORMER_ID, SavedLayoutsStore, symbolSnapshot } from "./saved-layouts-store";
import { useChosenPreset } from "./use-chosen-preset";

const groups = () => SymbolGroupStore.getState();
const PANELS = ["chart-main", "chart-2", "chart-5"].map((id) => [id, { id, contentComponent: "chart" }]);
const dockModel = { panels: Object.fromEntries(PANELS) };
const save = (includesSymbols: boolean, snapshot = symbolSnapshot(includesSymbols)) =>
  SavedLayoutsStore.getState().save({ name: "a", dockModel, includesSymbols, symbolSnapshot: snapshot }) ?? "";

test("a saved layout restores what each panel showed, including symbols and timeframes of single panels", () => {
  groups().setPanelGroup("chart-5", "none");
  groups().setPanelSymbol("chart-5", "GBPJPY");
  groups().setPanelTimeframe("chart-main", "M5");
  const [all, withoutSymbols] = [save(true), save(false)];
  const { panelTimeframes: _, panelSymbols: __, ...earlier } = symbolSnapshot(true);
  const ofEarlierVersion = save(true, earlier);

  const other = { "chart-of-another": "H1" };
  const change = () => {
    groups().setPanelSymbol("chart-5", "XAUUSD");
    groups().setPanelTimeframe("chart-main", "H4");
    groups().setPanelTimeframe("chart-2", "D1");
    groups().setPanelTimeframe("chart-of-another", "H1");
  };
  const shown = () => [groups().panelSymbols["chart-5"], groups().panelTimeframes];
  change();
  applySavedLayout(all);
  expect(shown()).toEqual(["GBPJPY", { "chart-main": "M5", ...other }]);
  change();
  applySavedLayout(withoutSymbols);
  expect(shown()).toEqual(["XAUUSD", { "chart-main": "M5", ...other }]);
  change();
  applySavedLayout(ofEarlierVersion);
  expect(shown()).toEqual(["XAUUSD", { "chart-main": "H4", "chart-2": "D1", ...other }]);
});

test("a layout that was changed by hand is kept when it is replaced, even if a saved layout has the same panels", () => {
  save(false);
  for (const width of [1_000, 1_200]) {
    const arranged = { ...dockModel, grid: { width } };
    WorkspaceStore.getState().setDockModel(arranged);
    keepFormerArrangement();
    expect(SavedLayoutsStore.getState().get(FORMER_ID)?.dockModel).toEqual(arranged);
  }
});

test("a former layout that the user has named doesn't replace the next former layout", () => {
  const { rename, get } = SavedLayoutsStore.getState();
  const arrange = (width: number) => {
    const arranged = { ...dockModel, grid: { width } };
    WorkspaceStore.getState().setDockModel(arranged);
    keepFormerArrangement();
    return arranged;
  };
  arrange(1_000);
  rename(FORMER_ID, "mine");
  const next = arrange(1_200);
  applySavedLayout(SavedLayoutsStore.getState().layouts.find(({ name }) => name === "mine")?.id ?? "");
  keepFormerArrangement();
  expect(get(FORMER_ID)?.dockModel).toEqual(next);
});

test("an unchanged preset doesn't replace the former layout, even if the server has added the user's windows since", () => {
  const { setDockModel, setFloatModel } = WorkspaceStore.getState();
  const mine = { ...dockModel, grid: { width: 1_300 } };
  setDockModel(mine);
  keepFormerArrangement();
  setDockModel({ ...dockModel, grid: { width: 1_400 } });
  noteBuilt();
  const { unmount } = renderHook(() => useChosenPreset(() => {}));
  setFloatModel({ panels: [] });
  keepFormerArrangement();
  unmount();
  expect(SavedLayoutsStore.getState().get(FORMER_ID)?.dockModel).toEqual(mine);
});
