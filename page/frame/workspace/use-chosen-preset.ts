import { useEffect, useRef, useState } from "react";
import { useEvent } from "../../state/window-events";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { isAsBuilt, keepFormerArrangement, noteBuilt } from "./former-arrangement";
import { storeLiveLayout } from "./live-layout";

/** Builds every preset that is chosen while the workspace is shown; what it starts with is its own affair. */
export function useChosenPreset(build: (layoutName: string) => void): void {
  const layoutName = WorkspaceStore((state) => state.currentConfig.layoutName);
  const resetCounter = WorkspaceStore((state) => state.resetCounter);
  const built = useRef(`${layoutName} ${resetCounter}`);
  useEffect(() => {
    const wanted = `${layoutName} ${resetCounter}`;
    if (built.current === wanted) return;
    built.current = wanted;
    build(layoutName);
    storeLiveLayout();
    noteBuilt();
  }, [layoutName, resetCounter]);
  // The other kind of workspace is still on the screen while this one is made after it.
  const [isMadeAfter] = useState(() => !hasModel() && isAsBuilt());
  useEffect(() => {
    if (isMadeAfter) noteBuilt();
  }, [isMadeAfter]);
  // The preset has taken the place of all arrangements in the store by then, and not yet on the screen.
  useEffect(
    () =>
      WorkspaceStore.subscribe((now, before) => {
        if (now.resetCounter !== before.resetCounter) keepFormerArrangement(before);
      }),
    [],
  );
  useEvent("brantel:layout-reset", ({ name }) => WorkspaceStore.getState().applyDefaultLayout(name));
}

function hasModel(): boolean {
  const { panelMode, dockModel, floatModel } = WorkspaceStore.getState().currentConfig;
  return (panelMode === "float" ? floatModel : dockModel) !== undefined;
}
