import {
  type DockviewApi,
  DockviewReact,
  type DockviewReadyEvent,
  type IDockviewPanelProps,
  type SerializedDockview,
} from "dockview-react";
import "dockview-react/dist/styles/dockview.css";
import { type FunctionComponent, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { LAYOUT_PRESETS } from "../../state/layout-presets";
import { scheduleLayoutAutosave } from "../../state/sync/layout-autosave";
import { useEvent } from "../../state/window-events";
import { WorkspaceStore } from "../../state/workspace-store";
import { isPanelId, PANEL_IDS } from "../panel-ids";
import styles from "./DockWorkspace.module.css";
import { addNewDockPanel, buildPreset, loadDockModel, openDockPanel } from "./dock-layout";
import { publishLayout, undoReplacement } from "./live-layout";
import { PanelContent } from "./PanelContent";
import { panelsFromDockModel } from "./panel-records";

const THEME = {
  name: "kestrova",
  className: styles.theme ?? "",
  tabGroupIndicator: "none",
  dndTabIndicator: "line",
} as const;

function DockPanel({ api, params }: IDockviewPanelProps) {
  const setTitle = useCallback((title: string) => api.setTitle(title), [api]);
  return (
    <PanelContent component={api.component} instanceId={api.id} params={params} where="dock" setTitle={setTitle} />
  );
}

/** The kit looks its contents up by name and fails on a strange one, so names from a newer layout are added when read. */
const COMPONENTS: Record<string, FunctionComponent<IDockviewPanelProps>> = Object.fromEntries(
  PANEL_IDS.map((id) => [id, DockPanel]),
);

function admitContentsOf(model: unknown): void {
  for (const { component } of panelsFromDockModel(model) ?? []) COMPONENTS[component] = DockPanel;
}

/** Panels in tabbed groups beside and below each other. */
export function DockWorkspace() {
  const dock = useRef<DockviewApi | null>(null);
  const withdraw = useRef<() => void>(() => {});
  const layoutName = WorkspaceStore((state) => state.currentConfig.layoutName);
  const resetCounter = WorkspaceStore((state) => state.resetCounter);

  const onReady = ({ api }: DockviewReadyEvent) => {
    dock.current = api;
    const read = () => api.toJSON();
    restore(api);
    const changes = api.onDidLayoutChange(() => scheduleLayoutAutosave("dock", read));
    const unpublish = publishLayout({ mode: "dock", read });
    withdraw.current = () => {
      unpublish();
      changes.dispose();
      dock.current = null;
    };
  };
  // The layout effect ends before the kit disposes itself, so the last arrangement can still be read.
  useLayoutEffect(() => () => withdraw.current(), []);

  const built = useRef(`${layoutName} ${resetCounter}`);
  useEffect(() => {
    const wanted = `${layoutName} ${resetCounter}`;
    if (built.current === wanted) return;
    built.current = wanted;
    dock.current?.clear();
    if (dock.current) buildPreset(dock.current, layoutName);
  }, [layoutName, resetCounter]);

  useEvent("brantel:layout-reset", ({ name }) => {
    if (LAYOUT_PRESETS.has(name)) WorkspaceStore.getState().applyDefaultLayout(name);
  });
  useEvent("brantel:load-layout", (detail) => {
    const api = dock.current;
    if (!api || !detail?.dockModel) return;
    const former = api.toJSON();
    if (load(api, detail.dockModel)) return;
    // A damaged layout must not cost the user the one on the screen.
    load(api, former);
  });
  useEvent("brantel:open-panel", ({ id }) => dock.current && isPanelId(id) && openDockPanel(dock.current, id));
  useEvent("brantel:new-chart", () => dock.current && addNewDockPanel(dock.current, "chart"));
  useEvent("brantel:new-positions", () => dock.current && addNewDockPanel(dock.current, "positions"));
  useEvent("brantel:new-trade", () => dock.current && addNewDockPanel(dock.current, "trade"));

  return (
    <DockviewReact
      className={styles.dock}
      theme={THEME}
      components={COMPONENTS}
      floatingGroupBounds="boundedWithinViewport"
      defaultRenderer="onlyWhenVisible"
      onReady={onReady}
    />
  );
}

function restore(api: DockviewApi): void {
  const { dockModel, layoutName } = WorkspaceStore.getState().currentConfig;
  if (dockModel && load(api, dockModel)) return;
  if (dockModel && undoReplacement()) return;
  buildPreset(api, layoutName);
}

function load(api: DockviewApi, model: unknown): boolean {
  try {
    admitContentsOf(model);
    loadDockModel(api, model as SerializedDockview);
    return true;
  } catch (error) {
    console.error("[workspace] fromJSON failed:", error);
    api.clear();
    return false;
  }
}
