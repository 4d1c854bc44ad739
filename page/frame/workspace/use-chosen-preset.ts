import { useEffect, useRef, useState } from "react";
import { useEvent } from "../../state/window-events";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { isAsBuilt, keepFormerArrangement, noteBuilt } from "./former-arrangement";
import { storeLiveLayout } from "./live-layout";

/**
 * Calls `build` whenever the user chooses a preset while the workspace is shown. Doesn't call `build` for the layout
 * that the workspace shows first.
 */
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
  // After a switch between dock and windows, the first layout is made from the one that is still on the screen. If the
  // user hasn't changed that layout by hand, mark the new one as unchanged, too.
  const [isMadeFromUnchanged] = useState(() => !hasModel() && isAsBuilt());
  useEffect(() => {
    if (isMadeFromUnchanged) noteBuilt();
  }, [isMadeFromUnchanged]);
  // The preset has already replaced all layouts in the store, but not on the screen. So pass the previous state of the
  // store.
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
