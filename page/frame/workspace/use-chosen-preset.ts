import { useEffect, useRef, useState } from "react";
import { useEvent } from "../../state/window-events";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { isAsBuilt, keepFormerArrangement, noteBuilt } from "./former-arrangement";
import { storeLiveLayout } from "./live-layout";

/**
 * Calls `build` whenever the user chooses a preset while the workspace is shown. What a workspace shows at first isn't
 * decided here.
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
  // When the user switches between dock and windows, the old workspace is still on the screen now. If its layout wasn't
  // changed by hand, the new layout that is made from it doesn't count as changed either.
  const [isMadeAfter] = useState(() => !hasModel() && isAsBuilt());
  useEffect(() => {
    if (isMadeAfter) noteBuilt();
  }, [isMadeAfter]);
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
