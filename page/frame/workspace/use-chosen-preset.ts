import { useEffect, useRef, useState } from "react";
import { useEvent } from "../../state/window-events";
import type { WorkspaceConfig } from "../../state/workspace/layout-presets";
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
  // When the user chooses a preset, store the former layout in the list of saved layouts. The screen still shows the
  // former layout, but the store already contains the preset, so pass the previous state of the store.
  useEffect(
    () =>
      WorkspaceStore.subscribe((now, before) => {
        if (now.resetCounter !== before.resetCounter) keepFormerArrangement(before);
        // After a start, the server can add the layout that isn't on the screen (dock or windows). The user hasn't
        // changed anything then, so an unchanged layout must still count as unchanged.
        else if (hasOtherHidden(now.currentConfig, before.currentConfig) && isAsBuilt(before.currentConfig))
          noteBuilt();
      }),
    [],
  );
  useEvent("brantel:layout-reset", ({ name }) => WorkspaceStore.getState().applyDefaultLayout(name));
}

/** Returns true if the two workspaces differ only in the layout that isn't on the screen. */
function hasOtherHidden(now: WorkspaceConfig, before: WorkspaceConfig): boolean {
  const [hasOtherDock, hasOtherWindows] = [now.dockModel !== before.dockModel, now.floatModel !== before.floatModel];
  return now.panelMode === "float" ? hasOtherDock && !hasOtherWindows : hasOtherWindows && !hasOtherDock;
}

function hasModel(): boolean {
  const { panelMode, dockModel, floatModel } = WorkspaceStore.getState().currentConfig;
  return (panelMode === "float" ? floatModel : dockModel) !== undefined;
}
