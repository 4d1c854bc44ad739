import { isRecord } from "../../../src/page-api/is-record";
import type { ApiError } from "../server/api-client";
import { type RemoteWorkspace, workspacesApi } from "../server/user-routes";
import { createPersistedStore, layOver } from "../storage/create-store";
import {
  INITIAL_WORKSPACE_CONFIG,
  LAYOUT_PRESETS,
  normalizeWorkspaceConfig,
  type PanelMode,
  WORKSPACE_SCHEMA_VERSION,
  type WorkspaceConfig,
} from "./layout-presets";

interface WorkspaceState {
  currentName: string;
  currentConfig: WorkspaceConfig;
  /** Increased whenever a preset is applied, so that the workspaces build it again, even if it is the same preset. */
  resetCounter: number;
  /** The workspaces that the user has saved on the server. Those that the sync uses ("__…") are left out. */
  remoteList: RemoteWorkspace[];
  remoteLoading: boolean;
  remoteError: string | null;
  syncStatus: "idle" | "syncing" | "synced" | "error";
  setCurrent(name: string, config: unknown): void;
  applyDefaultLayout(preset: string): void;
  setPanelMode(mode: PanelMode): void;
  setDockModel(model: object): void;
  setFloatModel(model: object): void;
  loadRemoteList(): Promise<void>;
  saveToServer(name?: string): Promise<void>;
}

const STANDARD_NAME = "Standard";

/** Every change writes the whole state to the storage, so don't set a layout while the user is dragging a panel. */
export const WorkspaceStore = createPersistedStore<WorkspaceState>(
  {
    key: "brantel-terminal-workspace-v1",
    version: WORKSPACE_SCHEMA_VERSION,
    merge: (stored, initial) => {
      const state = layOver(stored, initial);
      return {
        ...state,
        currentName: workspaceName(state.currentName),
        currentConfig: normalizeWorkspaceConfig(state.currentConfig),
        remoteList: state.remoteList.filter(isUsersOwn),
      };
    },
  },
  (set, get) => ({
    currentName: STANDARD_NAME,
    currentConfig: INITIAL_WORKSPACE_CONFIG,
    resetCounter: 0,
    remoteList: [],
    remoteLoading: false,
    remoteError: null,
    syncStatus: "idle",
    setCurrent: (name, config) =>
      set({
        currentName: workspaceName(name),
        currentConfig: normalizeWorkspaceConfig(config),
        syncStatus: "idle",
      }),
    applyDefaultLayout: (key) =>
      set((state) => {
        const preset = LAYOUT_PRESETS.get(key);
        if (!preset) return state;
        const { panelMode, schemaVersion } = state.currentConfig;
        return {
          currentName: preset.displayName,
          currentConfig: { layoutName: key, panelMode, panelState: preset.panelState, schemaVersion },
          resetCounter: state.resetCounter + 1,
          syncStatus: "idle",
        };
      }),
    setPanelMode: (panelMode) =>
      set((state) =>
        state.currentConfig.panelMode === panelMode ? state : { currentConfig: { ...state.currentConfig, panelMode } },
      ),
    setDockModel: (dockModel) => set((state) => ({ currentConfig: { ...state.currentConfig, dockModel } })),
    setFloatModel: (floatModel) => set((state) => ({ currentConfig: { ...state.currentConfig, floatModel } })),
    loadRemoteList: async () => {
      set({ remoteLoading: true, remoteError: null });
      try {
        const { workspaces } = await workspacesApi.list();
        set({ remoteList: workspaces.filter(isUsersOwn), remoteLoading: false });
      } catch (error) {
        set({ remoteError: messageOf(error, "load_failed"), remoteLoading: false });
      }
    },
    saveToServer: async (given) => {
      const name = workspaceName(given ?? get().currentName);
      set({ syncStatus: "syncing" });
      try {
        await workspacesApi.save(name, get().currentConfig);
      } catch (error) {
        set({ syncStatus: "error", remoteError: messageOf(error, "save_failed") });
        return;
      }
      // If another workspace was loaded during the save, `syncStatus` is no longer "syncing". Then that workspace keeps
      // its name, and isn't marked as synced, because it wasn't saved.
      if (get().syncStatus === "syncing") set({ currentName: name, syncStatus: "synced" });
      await get().loadRemoteList();
    },
  }),
);

/**
 * Returns a valid name for a workspace. Names that begin with "__" are reserved for the server's copies of drawings,
 * favourites and settings, which the workspace would overwrite.
 */
function workspaceName(name: unknown): string {
  const text = typeof name === "string" ? name : "";
  const usable = text.trim().startsWith("__") ? text.replace(/^[\s_]+/, "") : text;
  return usable.trim() ? usable : STANDARD_NAME;
}

function isUsersOwn(workspace: unknown): workspace is RemoteWorkspace {
  return isRecord(workspace) && typeof workspace.name === "string" && !workspace.name.startsWith("__");
}

function messageOf(error: unknown, fallback: string): string {
  return (error as ApiError | undefined)?.message || fallback;
}
