import { isRecord } from "../../../src/page-api/is-record";
import { readText, writeText } from "../../state/storage/local-storage";
import type { WorkspaceConfig } from "../../state/workspace/layout-presets";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { repairFloatModel } from "./float-layout";
import { readLiveLayout } from "./live-layout";
import { panelsFromDockModel } from "./panel-records";
import { SavedLayoutsStore, symbolSnapshot } from "./saved-layouts-store";

/** Dock and windows as a preset, a saved layout or a change between the two made them. */
const BUILT = "terminal.user-mark.built-arrangement";

/** To be called once a preset or saved layout is on the screen. */
export const noteBuilt = (): void => void writeText(BUILT, shapeOf(configOnScreen()));

/** Whether nobody has changed anything by hand since then. */
export const isAsBuilt = (config = configOnScreen()): boolean => shapeOf(config) === readText(BUILT);

function configOnScreen(config = WorkspaceStore.getState().currentConfig): WorkspaceConfig {
  const dockModel = readLiveLayout("dock") ?? config.dockModel;
  const floatModel = readLiveLayout("float") ?? config.floatModel;
  return { ...config, ...(dockModel && { dockModel }), ...(floatModel && { floatModel }) };
}

const PASSING = new Set(["activeView", "z", "nextZ", "title", "params"]);
const shapeOf = ({ dockModel, floatModel }: WorkspaceConfig): string =>
  JSON.stringify([isRecord(dockModel) && dockModel.grid, floatModel], (key, value) =>
    PASSING.has(key) ? undefined : value,
  );

/**
 * To be called before another arrangement takes the place of the one on the screen, which then stands in the list of saved
 * ones. Who looks through the presets doesn't lose his own there to one that can be had again at any time.
 */
export function keepFormerArrangement({ currentName: name, currentConfig } = WorkspaceStore.getState()): void {
  const config = configOnScreen(currentConfig);
  const { panelMode, dockModel, floatModel } = config;
  const shown = panelMode === "float" ? repairFloatModel(floatModel)?.panels : panelsFromDockModel(dockModel);
  if (!shown || isAsBuilt(config)) return;
  const snapshot = { includesSymbols: false, symbolSnapshot: symbolSnapshot(false) };
  SavedLayoutsStore.getState().keepFormer({ name, config, dockModel, ...snapshot });
}
