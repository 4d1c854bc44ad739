import { isRecord } from "../../../src/page-api/is-record";
import { readText, writeText } from "../../state/storage/local-storage";
import type { WorkspaceConfig } from "../../state/workspace/layout-presets";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { repairFloatModel } from "./float-layout";
import { readLiveLayout } from "./live-layout";
import { panelsFromDockModel } from "./panel-records";
import { SavedLayoutsStore, symbolSnapshot } from "./saved-layouts-store";

/**
 * The localStorage entry with the last layout that the user hadn't arranged by hand. The layout came from a preset,
 * from a saved layout, or from switching between dock and windows.
 */
const BUILT = "terminal.user-mark.built-arrangement";

/** Marks the layout on the screen as unchanged by the user. Call after a preset or a saved layout has been applied. */
export const noteBuilt = (): void => void writeText(BUILT, shapeOf(configOnScreen()));

/** Returns true if the user hasn't changed the layout by hand since the last call of `noteBuilt`. */
export const isAsBuilt = (config?: WorkspaceConfig): boolean => shapeOf(configOnScreen(config)) === readText(BUILT);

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
 * Adds the current layout to the list of saved layouts, so that the user can return to it. Call before another layout
 * replaces the current one. The list keeps only one such layout, and each call overwrites it. So a layout that the user
 * hasn't changed by hand isn't added: otherwise, trying out presets would overwrite the user's own layout.
 */
export function keepFormerArrangement({ currentName: name, currentConfig } = WorkspaceStore.getState()): void {
  const config = configOnScreen(currentConfig);
  const { panelMode, dockModel, floatModel } = config;
  const shown = panelMode === "float" ? repairFloatModel(floatModel)?.panels : panelsFromDockModel(dockModel);
  if (!shown || isAsBuilt(config)) return;
  const snapshot = { includesSymbols: false, symbolSnapshot: symbolSnapshot(false) };
  SavedLayoutsStore.getState().keepFormer({ name, config, dockModel, ...snapshot });
}
