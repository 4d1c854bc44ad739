import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { DockWorkspace } from "./DockWorkspace";
import { FloatWorkspace } from "./FloatWorkspace";
import { WorkspaceGeneration } from "./live-layout";

export function Workspace() {
  const mode = WorkspaceStore((state) => state.currentConfig.panelMode);
  const generation = WorkspaceGeneration((state) => state.generation);
  return mode === "float" ? <FloatWorkspace key={generation} /> : <DockWorkspace key={generation} />;
}
