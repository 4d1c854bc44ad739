import { quietly } from "../../state/quietly";
import { createStore, storeBeforeEnd } from "../../state/storage/create-store";
import type { PanelMode } from "../../state/workspace/layout-presets";
import { WorkspaceStore } from "../../state/workspace/workspace-store";

interface LiveLayout {
  mode: PanelMode;
  /** The arrangement on the screen. */
  read(): object;
}

let live: LiveLayout | null = null;

/** The mounted workspace publishes itself; the answered function stores its arrangement once more and withdraws it. */
export function publishLayout(layout: LiveLayout): () => void {
  live = layout;
  return () => {
    if (live !== layout) return;
    storeLiveLayout();
    live = null;
  };
}

/** Nothing while another kind of workspace is shown, or when its arrangement can't be read. */
export const readLiveLayout = (mode: PanelMode): object | null =>
  quietly(() => (live?.mode === mode ? live.read() : null)) ?? null;

/** The stored models lag a little behind the screen: whoever saves or exports them calls this first. */
export function storeLiveLayout(): void {
  const { setDockModel, setFloatModel } = WorkspaceStore.getState();
  const dock = readLiveLayout("dock");
  const float = readLiveLayout("float");
  if (dock) setDockModel(dock);
  if (float) setFloatModel(float);
}

// The program may end at any time, and no workspace is taken off the page for it.
storeBeforeEnd(storeLiveLayout);

/** A new number mounts the workspace afresh from the store. */
export const WorkspaceGeneration = createStore(() => ({ generation: 0 }));

/** Shows another workspace, arrangement and all, at once. */
export function replaceWorkspace(name: string, config: unknown): void {
  // What is on the screen now must not be stored over what comes.
  live = null;
  WorkspaceStore.getState().setCurrent(name, config);
  WorkspaceGeneration.setState(({ generation }) => ({ generation: generation + 1 }));
}
