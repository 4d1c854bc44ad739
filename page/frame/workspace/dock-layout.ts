import type { DockviewApi, SerializedDockview } from "dockview-react";
import { LAYOUT_PRESETS, type LayoutBuildStep } from "../../state/layout-presets";
import { SymbolGroupStore } from "../../state/symbol-groups-store";
import { legacyTitleReplacement, NEW_PANELS, type NewPanelKind, nextPanelNumber, panelTitle } from "./panel-records";

/** Fails on a damaged model. */
export function loadDockModel(api: DockviewApi, model: SerializedDockview): void {
  api.clear();
  api.fromJSON(model);
  if (api.totalPanels === 0) throw new Error("no panel in the layout");
  const { registerPanel } = SymbolGroupStore.getState();
  for (const panel of api.panels) {
    const title = legacyTitleReplacement(panel.api.component, panel.title);
    if (title) panel.api.setTitle(title);
    registerPanel(panel.id);
  }
}

export function buildPreset(api: DockviewApi, layoutName: string): void {
  const preset = LAYOUT_PRESETS.get(layoutName) ?? LAYOUT_PRESETS.get("beginner");
  if (!preset) return;
  const { setPanelGroup, registerPanel } = SymbolGroupStore.getState();
  for (const step of preset.buildSteps) {
    try {
      addStep(api, step);
      const group = preset.panelGroups?.[step.id];
      if (group) setPanelGroup(step.id, group);
      registerPanel(step.id);
    } catch (error) {
      console.error(`[workspace] failed to add panel '${step.id}':`, error);
    }
  }
  api.getPanel("chart-main")?.api.setActive();
}

function addStep(api: DockviewApi, step: LayoutBuildStep): void {
  const { id, component, title, params, initialWidth, initialHeight, position } = step;
  const size = { ...(initialWidth ? { initialWidth } : {}), ...(initialHeight ? { initialHeight } : {}) };
  const place = position && { referencePanel: position.referenceId, direction: position.direction };
  api.addPanel({ id, component, title, ...(params ? { params } : {}), ...size, ...(place ? { position: place } : {}) });
}

/** Brings the panel of that kind to the front, or opens it. */
export function openDockPanel(api: DockviewApi, id: string): void {
  const open = api.getPanel(id) ?? api.getPanel(`${id}-1`);
  if (open) {
    open.api.setActive();
    return;
  }
  api.addPanel({ id, component: id, title: panelTitle(id) });
  SymbolGroupStore.getState().registerPanel(id);
}

/** One more panel of a kind, as a tab beside the last one of its kind. */
export function addNewDockPanel(api: DockviewApi, kind: NewPanelKind): void {
  const { title, params, group } = NEW_PANELS[kind];
  const { number, last } = nextPanelNumber(
    api.panels.map((panel) => panel.id),
    kind,
  );
  const id = `${kind}-${number}`;
  try {
    const panel = api.addPanel({
      id,
      component: kind,
      title: `${title} ${number}`,
      ...(params ? { params: { ...params } } : {}),
      ...(last ? { position: { referencePanel: last, direction: "within" } } : {}),
    });
    SymbolGroupStore.getState().registerPanel(id, group);
    panel.api.setActive();
  } catch (error) {
    console.error(`[workspace] failed to add ${kind} panel:`, error);
  }
}
