import { quietly } from "../../state/quietly";
import { createStore, storeBeforeEnd } from "../../state/storage/create-store";
import type { PanelMode } from "../../state/workspace/layout-presets";
import { WorkspaceStore } from "../../state/workspace/workspace-store";

interface LiveLayout {
  mode: PanelMode;
  /** Returns the layout on the screen. */
  read(): object;
}

let live: LiveLayout | null = null;

/**
 * Call when a workspace is mounted, so that other code can read its layout. Returns a function that stores the layout
 * for the last time. Call this function when the workspace is unmounted.
 */
export function publishLayout(layout: LiveLayout): () => void {
  live = layout;
  return () => {
    if (live !== layout) return;
    storeLiveLayout();
    live = null;
  };
}

/**
 * Returns the layout that is on the screen. Returns null if `mode` isn't the shown kind of workspace, or if the layout
 * can't be read.
 */
export const readLiveLayout = (mode: PanelMode): object | null =>
  quietly(() => (live?.mode === mode ? live.read() : null)) ?? null;

/**
 * Copies the layout that the screen shows into `WorkspaceStore`. Call before the workspace is saved or exported,
 * because the layout in the store can be slightly older.
 */
export function storeLiveLayout(): void {
  const { setDockModel, setFloatModel } = WorkspaceStore.getState();
  const dock = readLiveLayout("dock");
  const float = readLiveLayout("float");
  if (dock) setDockModel(dock);
  if (float) setFloatModel(float);
}

// The workspace isn't unmounted when the program ends, so its layout must be stored here.
storeBeforeEnd(storeLiveLayout);

/** When `generation` changes, the workspace is mounted again, with the layout from `WorkspaceStore`. */
export const WorkspaceGeneration = createStore(() => ({ generation: 0 }));

/** Shows another workspace with its layout. */
export function replaceWorkspace(name: string, config: unknown): void {
  // The old workspace must not store its layout over the new one when it is unmounted.
  live = null;
  WorkspaceStore.getState().setCurrent(name, config);
  WorkspaceGeneration.setState(({ generation }) => ({ generation: generation + 1 }));
}
