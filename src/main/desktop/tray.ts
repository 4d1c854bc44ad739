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
  // On macOS a click opens the menu, and the window would come up with it.
  if (process.platform === "darwin") return;
  tray?.on("click", handlers.onShow);
  tray?.on("double-click", handlers.onShow);
}

/** Before `init` and after `dispose` there is nothing to update. */
export function update(snapshot: BridgeStatusSnapshot | null): void {
  if (!tray) return;
  // A bridge that was stopped on purpose is not on its way, and its last accounts are nobody's.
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
      // The tray must stay usable: it is the way to the window and to the end of the program.
    }
  };
}
