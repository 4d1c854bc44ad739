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

/** The program may end at any moment: only what is stored by then is there at the next start. */
const STORE_DELAY_MS = 300;
const SEND_DELAY_MS = 5_000;

const KINDS = {
  dock: { workspace: "__autosave", mark: "terminal.user-mark.built-dock", field: "dockModel" },
  float: { workspace: "__autosave_float", mark: "terminal.user-mark.built-float", field: "floatModel" },
} as const;

/** What a mark says until something was built. */
const NOT_BUILT = "1";

const timers = new Map<string, ReturnType<typeof setTimeout>>();
const uploads = new Map<PanelMode, () => void>();
/** Layouts that were due while the user's server copies had not been read yet. */
const heldBack = new Set<PanelMode>();
/** What the server had when it was last heard. */
const copies = new Map<PanelMode, unknown>();
let copiesRead = false;

/** Stores the layout right after its last change, and sends it some seconds later, once the server's copies were read. */
export function scheduleLayoutAutosave(kind: PanelMode, getModel: () => object | null | undefined): void {
  later(`store ${kind}`, STORE_DELAY_MS, () => {
    // A workspace that has left the screen stored its arrangement itself; what it would answer now is void.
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
 * A user has signed in, his server copies are still to be read. What a workspace without a stored layout builds from now
 * on is not his work: it must not win over the server's copy, not even after a restart. What he makes of it is his.
 */
export function openLayouts(): void {
  for (const kind of ["dock", "float"] as const) if (!modelOf(kind)) writeText(KINDS[kind].mark, NOT_BUILT);
}

export function restoreLayouts(workspaces: ReadonlyMap<string, unknown>): void {
  copiesRead = true;
  for (const kind of ["dock", "float"] as const) {
    const { workspace, mark } = KINDS[kind];
    const copy = workspaces.get(workspace);
    copies.set(kind, copy);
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

/** He has arranged this computer while the server was silent. */
function offer(kind: PanelMode, copy: object): void {
  if (!isShown(kind)) return;
  const onClick = () => {
    take(kind, copy);
    upload(kind);
  };
  toast.show({ text: t("sync.layout"), duration: null, action: { label: t("sync.otherLayout"), onClick } });
}

/** Without what changes though nobody arranges anything. */
const PASSING = new Set(["size", "width", "height", "z", "nextZ", "activeView", "activeGroup", "title", "params"]);
const shapeOf = (model: object): string =>
  JSON.stringify(model, (key, value) => (PASSING.has(key) ? undefined : value));

/** The user has gone: nothing of his may be written or sent any more. */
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
 * A layout is one thing: the newest of all computers is the one that the server keeps. What could not be sent for a while
 * is none any more once another one is there.
 */
function upload(kind: PanelMode): void {
  uploads.get(kind)?.();
  const { workspace } = KINDS[kind];
  let isRepeated = false;
  const save = async () => {
    const model = modelOf(kind);
    if (!model) return;
    if (isRepeated && !isSame((await readWorkspaces()).get(workspace), copies.get(kind))) return;
    isRepeated = true;
    await workspacesApi.save(workspace, model);
    copies.set(kind, model);
  };
  uploads.set(
    kind,
    keepAsking(save, () => {}),
  );
}
