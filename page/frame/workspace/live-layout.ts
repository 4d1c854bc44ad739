import { createStore } from "../../state/create-store";
import type { WorkspaceConfig } from "../../state/layout-presets";
import { WorkspaceStore } from "../../state/workspace-store";

interface LiveLayout {
  mode: "dock" | "float";
  /** The arrangement on the screen; nothing when it can't be read. */
  read(): object | null;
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

/** The stored models lag behind the screen by some seconds: whoever saves or exports them calls this first. */
export function storeLiveLayout(): void {
  const model = live?.read();
  if (!live || !model) return;
  const { setDockModel, setFloatModel } = WorkspaceStore.getState();
  (live.mode === "dock" ? setDockModel : setFloatModel)(model);
}

export const readDockLayout = (): object | null => (live?.mode === "dock" ? live.read() : null);

interface Replacement {
  /** A new number mounts the workspace afresh from the store. */
  generation: number;
  /** What was on the screen before, for a replacement that can't be shown. */
  former: { name: string; config: WorkspaceConfig } | null;
}

export const ReplacementStore = createStore<Replacement>(() => ({ generation: 0, former: null }));

/** Shows another workspace, arrangement and all, at once. */
export function replaceWorkspace(name: string, config: unknown): void {
  storeLiveLayout();
  const { currentName, currentConfig, setCurrent } = WorkspaceStore.getState();
  show({ name: currentName, config: currentConfig }, () => setCurrent(name, config));
}

/** Brings back what the last replacement took away; false when there is nothing to bring back. */
export function undoReplacement(): boolean {
  const { former } = ReplacementStore.getState();
  if (!former) return false;
  show(null, () => WorkspaceStore.getState().setCurrent(former.name, former.config));
  return true;
}

function show(former: Replacement["former"], change: () => void): void {
  // What is on the screen now must not be stored over what comes.
  live = null;
  change();
  ReplacementStore.setState(({ generation }) => ({ generation: generation + 1, former }));
}
