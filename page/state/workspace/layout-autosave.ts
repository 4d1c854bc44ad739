import { isRecord } from "../../../src/page-api/is-record";
import { t } from "../../texts";
import { toast } from "../../ui/toast";
import { keepAsking } from "../poll";
import { quietly } from "../quietly";
import { workspacesApi } from "../server/user-routes";
import { isSame } from "../storage/join";
import { readText, writeText } from "../storage/local-storage";
import { readWorkspaces } from "../sync/read-workspaces";
import { sendEvent } from "../window-events";
import type { PanelMode } from "./layout-presets";
import { WorkspaceStore } from "./workspace-store";

/** The delay is short, because the program can end at any moment, and then only stored layouts are restored. */
const STORE_DELAY_MS = 300;
const SEND_DELAY_MS = 5_000;

const KINDS = {
  dock: { workspace: "__autosave", mark: "terminal.user-mark.built-dock", field: "dockModel" },
  float: { workspace: "__autosave_float", mark: "terminal.user-mark.built-float", field: "floatModel" },
} as const;

/**
 * This value is stored under the `mark` key of a workspace (see `KINDS`) until the workspace has built its first
 * layout. Then a description of that layout replaces it, so that later changes by the user are recognised.
 */
const NOT_BUILT = "1";

const timers = new Map<string, ReturnType<typeof setTimeout>>();
const uploads = new Map<PanelMode, () => void>();
/** Layouts that can't be uploaded yet, because the server's copies haven't been read. */
const heldBack = new Set<PanelMode>();
/**
 * The layouts from this computer that the server may have: the last known one, and all whose upload seemed to fail,
 * because the server may have received them anyway. Any other layout on the server comes from another computer.
 */
const copies = new Map<PanelMode, readonly unknown[]>();
let copiesRead = false;

/** Stores the layout shortly after its last change. Uploads it later, once the server's copies have been read. */
export function scheduleLayoutAutosave(kind: PanelMode, getModel: () => object | null | undefined): void {
  later(`store ${kind}`, STORE_DELAY_MS, () => {
    // A workspace that is no longer shown has stored its layout itself, and `getModel` would return a wrong one.
    const model = isShown(kind) ? quietly(getModel) : null;
    if (!model || Object.keys(model).length === 0) return;
    const { mark } = KINDS[kind];
    if (readText(mark) === NOT_BUILT) writeText(mark, shapeOf(modelOf(kind) ?? model));
    setModel(kind, model);
  });
  later(`send ${kind}`, SEND_DELAY_MS, () => {
    if (copiesRead) upload(kind);
    else heldBack.add(kind);
  });
}

function later(what: string, delayMs: number, action: () => void): void {
  clearTimeout(timers.get(what));
  timers.set(what, setTimeout(action, delayMs));
}

/**
 * Marks the workspaces without a stored layout, which show a preset. The server's layout can then replace the preset
 * later, even after a restart, unless the user has changed the preset. Call this function after a sign-in, before the
 * server's layouts are read.
 */
export function openLayouts(): void {
  for (const kind of ["dock", "float"] as const) if (!modelOf(kind)) writeText(KINDS[kind].mark, NOT_BUILT);
}

export function restoreLayouts(workspaces: ReadonlyMap<string, unknown>): void {
  copiesRead = true;
  for (const kind of ["dock", "float"] as const) {
    const { workspace, mark } = KINDS[kind];
    const copy = workspaces.get(workspace);
    copies.set(kind, [copy]);
    const built = readText(mark);
    writeText(mark, null);
    const model = modelOf(kind);
    const isOwn = model !== undefined && (built === null || (built !== NOT_BUILT && built !== shapeOf(model)));
    if (!isOwn && isRecord(copy)) take(kind, copy);
    else if (heldBack.has(kind)) upload(kind);
    if (isOwn && built !== null && isRecord(copy)) offer(kind, copy);
  }
  heldBack.clear();
}

function take(kind: PanelMode, copy: object): void {
  setModel(kind, copy);
  if (kind === "dock" && isShown(kind)) sendEvent("brantel:load-layout", { dockModel: copy });
}

/** Offers the server's layout in a message, because the user changed the local layout before the server answered. */
function offer(kind: PanelMode, copy: object): void {
  if (!isShown(kind)) return;
  const onClick = () => {
    take(kind, copy);
    upload(kind);
  };
  toast.show({ text: t("sync.layout"), action: { label: t("sync.otherLayout"), onClick } });
}

/** These fields can change although the user hasn't rearranged anything, so `shapeOf` ignores them. */
const PASSING = new Set(["size", "width", "height", "z", "nextZ", "activeView", "activeGroup", "title", "params"]);
const shapeOf = (model: object): string =>
  JSON.stringify(model, (key, value) => (PASSING.has(key) ? undefined : value));

/** Call when the user signs out. Cancels everything that would still write or upload the user's layouts. */
export function closeLayouts(): void {
  copiesRead = false;
  copies.clear();
  heldBack.clear();
  for (const timer of timers.values()) clearTimeout(timer);
  for (const stop of uploads.values()) stop();
}

const isShown = (kind: PanelMode) => WorkspaceStore.getState().currentConfig.panelMode === kind;

function modelOf(kind: PanelMode): object | undefined {
  return WorkspaceStore.getState().currentConfig[KINDS[kind].field];
}

function setModel(kind: PanelMode, model: object): void {
  const { setDockModel, setFloatModel } = WorkspaceStore.getState();
  if (kind === "float") setFloatModel(model);
  else setDockModel(model);
}

/**
 * Uploads the layout, and retries until that succeeds. Layouts are never merged: the server keeps only the newest
 * layout of all computers. So if another computer uploads its layout before a retry, the retries end, because the
 * layout of this computer is then no longer the newest.
 */
function upload(kind: PanelMode): void {
  uploads.get(kind)?.();
  const { workspace } = KINDS[kind];
  let isRepeated = false;
  const save = async () => {
    const model = modelOf(kind);
    if (!model) return;
    const known = copies.get(kind) ?? [];
    if (isRepeated) {
      const copy = (await readWorkspaces()).get(workspace);
      if (!known.some((layout) => isSame(layout, copy))) return;
    }
    isRepeated = true;
    copies.set(kind, [...known, model]);
    await workspacesApi.save(workspace, model);
    copies.set(kind, [model]);
  };
  uploads.set(
    kind,
    keepAsking(save, () => {}),
  );
}
