import { beforeEach, expect, test, vi } from "vitest";
import { workspacesApi } from "../server/user-routes";
import { later } from "../test-host";
import { LAYOUT_PRESETS, normalizeWorkspaceConfig } from "./layout-presets";
import { WorkspaceStore } from "./workspace-store";

const store = () => WorkspaceStore.getState();
const INITIAL = { layoutName: "beginner", panelMode: "dock", schemaVersion: 2 };

beforeEach(() => {
  localStorage.clear();
  WorkspaceStore.rehydrate();
});

test.each([
  [undefined, INITIAL],
  [{ panelMode: "Float", schemaVersion: 1, more: 5 }, INITIAL],
  [{ layoutName: {}, dockModel: "x", floatModel: [], panelState: null }, INITIAL],
  [
    { panelMode: "float", dockModel: { a: 1 } },
    { ...INITIAL, panelMode: "float", dockModel: { a: 1 } },
  ],
])("%j is read as a valid config", (value, expected) => expect(normalizeWorkspaceConfig(value)).toEqual(expected));

test.each([
  ["__drawings", "drawings"],
  [" __favorites", "favorites"],
  ["____", "Standard"],
  ["  ", "Standard"],
  [null, "Standard"],
  ["_mine", "_mine"],
])("a workspace named %j can't take the place of a server copy", async (name, saved) => {
  const save = vi.spyOn(workspacesApi, "save").mockResolvedValue(null);
  vi.spyOn(workspacesApi, "list").mockResolvedValue({ workspaces: [] });
  store().setCurrent(name as string, {});
  await store().saveToServer();
  await store().saveToServer(name as string);
  expect(save.mock.calls.map(([sent]) => sent)).toEqual([saved, saved]);
  expect(store()).toMatchObject({ currentName: saved, syncStatus: "synced" });
});

test("a workspace that is loaded while another one is being saved keeps its own name", async () => {
  const saved = later<null>();
  vi.spyOn(workspacesApi, "save").mockReturnValue(saved.promise);
  vi.spyOn(workspacesApi, "list").mockResolvedValue({ workspaces: [] });
  store().setCurrent("Mein Swing", {});
  const saving = store().saveToServer();
  store().applyDefaultLayout("scalper");
  saved.settle(null);
  await saving;
  expect(store()).toMatchObject({ currentName: "Scalper", syncStatus: "idle" });
});

test("a preset keeps the panel mode and deletes both layouts", () => {
  store().setPanelMode("float");
  store().setDockModel({ a: 1 });
  store().applyDefaultLayout("scalper");
  expect(store()).toMatchObject({ currentName: "Scalper", resetCounter: 1 });
  expect(store().currentConfig).toEqual({
    ...INITIAL,
    layoutName: "scalper",
    panelMode: "float",
    panelState: { "chart-main": { symbol: "NAS100", timeframe: "M5" } },
  });
  const before = store();
  store().setPanelMode("float");
  store().applyDefaultLayout("constructor");
  expect(store()).toBe(before);
});

test("every panel of a preset is placed next to a panel that already exists", () => {
  for (const { buildSteps, panelState, panelGroups = {} } of LAYOUT_PRESETS.values()) {
    const built = new Set<string>();
    for (const { id, position } of buildSteps) {
      expect(position ? built.has(position.referenceId) : built.size === 0, id).toBe(true);
      expect(built.has(id)).toBe(false);
      built.add(id);
    }
    for (const id of [...Object.keys(panelState), ...Object.keys(panelGroups)]) expect(built).toContain(id);
  }
});

test("a failed save or load is reported in the store instead of thrown", async () => {
  vi.spyOn(workspacesApi, "save").mockRejectedValue({ status: 0, message: "timeout" });
  await store().saveToServer();
  expect(store()).toMatchObject({ syncStatus: "error", remoteError: "timeout" });
  vi.spyOn(workspacesApi, "list").mockResolvedValue(null as never);
  await store().loadRemoteList();
  expect(store()).toMatchObject({ remoteLoading: false, remoteError: expect.any(String) });
});

test("the list contains only the user's own workspaces", async () => {
  const workspaces = [
    { name: "__autosave", config: {} },
    { name: "Mine", config: {} },
  ];
  vi.spyOn(workspacesApi, "list").mockResolvedValue({ workspaces });
  await store().loadRemoteList();
  expect(store().remoteList).toEqual([{ name: "Mine", config: {} }]);
});
