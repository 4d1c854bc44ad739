import { join } from "node:path";
import { Menu, type MenuItemConstructorOptions, nativeImage, Tray } from "electron";
import { isKeptOut } from "../../page-api/kept-out";
import type { BridgeKeyStatus, BridgeStatusSnapshot, ServerBridgeStatus } from "../../page-api/types";
import { ASSETS_FOLDER } from "../config";
import { isEnabled, setEnabled } from "./autostart";
import { plainLabel } from "./menu-label";
import { computeColor, connectionLines, snapshotFromServer, tooltipFor } from "./tray-view";

export interface TrayHandlers {
  onShow: () => void;
  onQuit: () => void;
}

const ICONS = { green: "tray-online.png", yellow: "tray-warning.png", red: "tray-offline.png" };

let tray: Tray | null = null;
let handlers: TrayHandlers;
let last: BridgeStatusSnapshot | null = null;
let isBridgeKeptOut = false;

export function init(given: TrayHandlers): void {
  handlers = { onShow: guarded(given.onShow), onQuit: guarded(given.onQuit) };
  last = null;
  build();
  // On macOS, a click opens the tray's menu, so the click must not show the window, too.
  if (process.platform === "darwin") return;
  tray?.on("click", handlers.onShow);
  tray?.on("double-click", handlers.onShow);
}

/** Shows a new status in the tray. Does nothing before `init` and after `dispose`. */
export function update(snapshot: BridgeStatusSnapshot | null): void {
  if (!tray) return;
  // "idle" means that the bridge was stopped on purpose. So don't show it as connecting, and don't list its accounts.
  last = snapshot?.bridge?.state === "idle" ? null : snapshot;
  build();
}

export function updateKey({ reason }: BridgeKeyStatus): void {
  const wasKeptOut = isBridgeKeptOut;
  isBridgeKeptOut = isKeptOut(reason);
  if (tray && isBridgeKeptOut !== wasKeptOut) build();
}

export function updateFromLegacyServerState(status: ServerBridgeStatus | null): void {
  update(status && snapshotFromServer(status, last));
}

export function dispose(): void {
  tray?.destroy();
  tray = null;
}

function build(): void {
  const icon = nativeImage.createFromPath(join(ASSETS_FOLDER, ICONS[computeColor(last)]));
  if (tray) tray.setImage(icon);
  else tray = new Tray(icon);
  tray.setToolTip(tooltipFor(last, isBridgeKeptOut));
  tray.setContextMenu(Menu.buildFromTemplate(menuTemplate()));
}

function menuTemplate(): MenuItemConstructorOptions[] {
  const connections = connectionLines(last).map((line) => ({ label: plainLabel(line), enabled: false }));
  return [
    { label: "Kestrova Terminal anzeigen", click: () => handlers.onShow() },
    { type: "separator" },
    ...(connections.length > 0
      ? [{ label: "Verbindungen", enabled: false }, ...connections, { type: "separator" as const }]
      : []),
    {
      label: `Mit ${process.platform === "darwin" ? "macOS" : "Windows"} starten`,
      type: "checkbox",
      checked: isEnabled(),
      visible: process.platform === "win32" || process.platform === "darwin",
      click: (item) => setEnabled(item.checked),
    },
    { type: "separator" },
    { label: "Beenden", click: () => handlers.onQuit() },
  ];
}

function guarded(handler: () => void): () => void {
  return () => {
    try {
      handler();
    } catch {
      // Ignore the error: the tray must stay usable, because the user needs it to show the window and to quit.
    }
  };
}
