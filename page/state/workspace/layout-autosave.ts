import { isRecord } from "../../../src/page-api/is-record";
import { keepAsking } from "../poll";
import { workspacesApi } from "../server/user-routes";
import { readText, writeText } from "../storage/local-storage";
import { sendEvent } from "../window-events";
import type { PanelMode } from "./layout-presets";
import { WorkspaceStore } from "./workspace-store";

/** The program may end at any moment: only what is stored by then is there at the next start. */
const STORE_DELAY_MS = 300;
const SEND_DELAY_MS = 5_000;

const KINDS = {
  dock: { workspace: "__autosave", mark: "terminal.user-mark.built-dock", field: "dockModel" },
  float: { workspace: "__autosave_float", mark: "terminal.user-mark.built-float", field: "floatModel" },
} as const;

const timers = new Map<string, ReturnType<typeof setTimeout>>();
const uploads = new Map<PanelMode, () => void>();
/** Layouts that were due while the user's server copies had not been read yet. */
const heldBack = new Set<PanelMode>();
let copiesRead = false;

/** Stores the layout right after its last change, and sends it some seconds later, once the server's copies were read. */
export function scheduleLayoutAutosave(kind: PanelMode, getModel: () => object | null | undefined): void {
  later(`store ${kind}`, STORE_DELAY_MS, () => {
    // A workspace that has left the screen stored its arrangement itself; what it would answer now is void.
    const isShown = WorkspaceStore.getState().currentConfig.panelMode === kind;
    const model = isShown ? attempt(getModel) : null;
    if (model && Object.keys(model).length > 0) setModel(kind, model);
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
 * A user has signed in, his server copies are still to be read. What a workspace without a stored layout builds from now
 * on is not his work: it must not win over the server's copy, not even after a restart.
 */
export function openLayouts(): void {
  for (const kind of ["dock", "float"] as const) if (!modelOf(kind)) writeText(KINDS[kind].mark, "1");
}

export function restoreLayouts(copies: ReadonlyMap<string, unknown>): void {
  copiesRead = true;
  for (const kind of ["dock", "float"] as const) {
    const { workspace, mark } = KINDS[kind];
    const copy = copies.get(workspace);
    const own = readText(mark) === null ? modelOf(kind) : undefined;
    writeText(mark, null);
    if (!own && isRecord(copy)) {
      setModel(kind, copy);
      if (kind === "dock") sendEvent("brantel:load-layout", { dockModel: copy });
    } else if (heldBack.has(kind)) upload(kind);
  }
  heldBack.clear();
}

/** The user has gone: nothing of his may be written or sent any more. */
export function closeLayouts(): void {
  copiesRead = false;
  heldBack.clear();
  for (const timer of timers.values()) clearTimeout(timer);
  for (const stop of uploads.values()) stop();
}

function modelOf(kind: PanelMode): object | undefined {
  return WorkspaceStore.getState().currentConfig[KINDS[kind].field];
}

function setModel(kind: PanelMode, model: object): void {
  const { setDockModel, setFloatModel } = WorkspaceStore.getState();
  if (kind === "float") setFloatModel(model);
  else setDockModel(model);
}

/** A layout is one thing: the newest of all computers is the one that the server keeps. */
function upload(kind: PanelMode): void {
  uploads.get(kind)?.();
  const save = async () => {
    const model = modelOf(kind);
    if (model) await workspacesApi.save(KINDS[kind].workspace, model);
  };
  uploads.set(
    kind,
    keepAsking(save, () => {}),
  );
}

function attempt<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
