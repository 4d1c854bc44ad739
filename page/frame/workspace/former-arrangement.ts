import { LAYOUT_PRESETS } from "../../state/workspace/layout-presets";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { repairFloatModel } from "./float-layout";
import { readLiveLayout } from "./live-layout";
import { panelsFromDockModel } from "./panel-records";
import { FORMER_ID, SavedLayoutsStore, symbolSnapshot } from "./saved-layouts-store";

/**
 * To be called before another arrangement takes the place of the one on the screen, which then stands in the list of saved
 * ones. Who looks through the presets doesn't lose his own there to one that can be had again at any time.
 */
export function keepFormerArrangement(workspace = WorkspaceStore.getState()): void {
  const { currentName: name, currentConfig } = workspace;
  const dockModel = readLiveLayout("dock") ?? currentConfig.dockModel;
  const floatModel = readLiveLayout("float") ?? currentConfig.floatModel;
  const config = { ...currentConfig, ...(dockModel && { dockModel }), ...(floatModel && { floatModel }) };
  const { layouts, keepFormer } = SavedLayoutsStore.getState();
  const saved = layouts.filter(({ id }) => id !== FORMER_ID);
  const shown = config.panelMode === "float" ? repairFloatModel(floatModel)?.panels : panelsFromDockModel(dockModel);
  if (!shown) return;
  const known = [
    ...[...LAYOUT_PRESETS.values()].map(({ buildSteps }) => buildSteps),
    ...saved.map((layout) => panelsFromDockModel(layout.dockModel) ?? []),
  ];
  if (saved.length < layouts.length && known.some((panels) => idsOf(panels) === idsOf(shown))) return;
  keepFormer({ name, config, dockModel, includesSymbols: false, symbolSnapshot: symbolSnapshot(false) });
}

const idsOf = (panels: readonly { id: string }[]) =>
  panels
    .map(({ id }) => id)
    .sort()
    .join("\n");
