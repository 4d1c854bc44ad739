import { isRecord } from "../../../src/page-api/is-record";
import { worldTime } from "../../state/when";
import type { WorkspaceConfig } from "../../state/workspace/layout-presets";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { t } from "../../texts";
import { offerDownload } from "../offer-download";
import { showShellNotice } from "../shell-store";
import { dockPanelCount } from "./dock-layout";
import { repairFloatModel } from "./float-layout";
import { keepFormerArrangement } from "./former-arrangement";
import { replaceWorkspace, storeLiveLayout } from "./live-layout";

const WORKSPACE_FILE_SCHEMA = "brantel-workspace";

interface WorkspaceFile {
  schema: typeof WORKSPACE_FILE_SCHEMA;
  schemaVersion: 1;
  exportedAt: string;
  name: string;
  config: WorkspaceConfig;
}

interface ImportedFile {
  name: unknown;
  config: Record<string, unknown>;
}

export function exportWorkspace(): void {
  storeLiveLayout();
  const { currentName, currentConfig } = WorkspaceStore.getState();
  exportWorkspaceFile(currentName, currentConfig);
}

export async function importWorkspace(): Promise<void> {
  const picked = await pickFile();
  if (!picked) return;
  const file = parseWorkspaceFile(await picked.text().catch(() => ""));
  if (!file || isDamaged(file.config)) return showShellNotice(t("layouts.importError"));
  keepFormerArrangement();
  replaceWorkspace(usableName(file.name) ?? WorkspaceStore.getState().currentName, file.config);
}

/** Returns true if a layout in the file is damaged. Such a file must not replace the layout on the screen. */
function isDamaged({ dockModel, floatModel }: Record<string, unknown>): boolean {
  const isDockDamaged = dockModel != null && (!isRecord(dockModel) || dockPanelCount(dockModel) === null);
  return isDockDamaged || (floatModel != null && repairFloatModel(floatModel) === null);
}

/**
 * Returns null for an unusable name. Names that begin with two underscores are reserved for the server copies of
 * drawings, favourites and settings.
 */
function usableName(name: unknown): string | null {
  return typeof name === "string" && name.trim() && !name.trim().startsWith("__") ? name.trim() : null;
}

function exportWorkspaceFile(name: string, config: WorkspaceConfig): void {
  const now = new Date(worldTime());
  const file: WorkspaceFile = {
    schema: WORKSPACE_FILE_SCHEMA,
    schemaVersion: 1,
    exportedAt: now.toISOString(),
    name,
    config,
  };
  offerDownload(workspaceFileName(name, now), file);
}

export function workspaceFileName(name: string, now: Date): string {
  const plain = (name || "workspace").replace(/[^A-Za-z0-9_-]+/g, "-").replace(/-$/, "");
  return `${plain}-${now.toISOString().slice(0, 10)}.json`;
}

export function parseWorkspaceFile(text: string): ImportedFile | null {
  try {
    const file: unknown = JSON.parse(text);
    if (!isRecord(file) || file.schema !== WORKSPACE_FILE_SCHEMA || !isRecord(file.config)) return null;
    return Object.keys(file.config).length > 0 ? { name: file.name, config: file.config } : null;
  } catch {
    return null;
  }
}

/**
 * The inputs for which the user is choosing a file. They aren't part of the document, so without this reference, the
 * browser could delete them before the user has chosen.
 */
const openInputs = new Set<HTMLInputElement>();

function pickFile(): Promise<File | null> {
  return new Promise((resolve) => {
    const input = document.createElement("input");
    const end = (file: File | null) => {
      openInputs.delete(input);
      resolve(file);
    };
    input.type = "file";
    input.accept = "application/json,.json";
    input.addEventListener("change", () => end(input.files?.[0] ?? null));
    input.addEventListener("cancel", () => end(null));
    openInputs.add(input);
    input.click();
  });
}
