import { Module } from "node:module";
import { app } from "./app";
import { autoUpdater } from "./auto-updater";
import { BrowserWindow } from "./browser-window";
import { shiftClock } from "./clock-shift";
import { serveControl } from "./control";
import { ipcMain } from "./ipc";
import { Menu, MenuItem } from "./menu";
import { nativeImage } from "./native-image";
import { net } from "./net";
import { dialog, shell } from "./outside";
import { protocol } from "./protocol";
import { safeStorage } from "./safe-storage";
import { screen } from "./screen";
import { defaultSession } from "./session";
import { SETTINGS } from "./settings";
import { nativeTheme, powerMonitor } from "./system";
import { listTimers } from "./timers";
import { Tray } from "./tray";

// Simulates the module `electron` with an installed Chromium. Load this file before the main process's code, so that
// the code receives this module when it requires "electron".
export {
  app,
  autoUpdater,
  BrowserWindow,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  nativeImage,
  nativeTheme,
  net,
  powerMonitor,
  protocol,
  safeStorage,
  screen,
  shell,
  Tray,
};
export const session = { defaultSession, fromPartition: () => defaultSession };

const modules = Module as unknown as { _resolveFilename(name: string, ...rest: unknown[]): string };
const resolve = modules._resolveFilename;
modules._resolveFilename = (name, ...rest) => (name === "electron" ? __filename : resolve(name, ...rest));

Object.assign(process, { resourcesPath: app.getAppPath() });
if (SETTINGS.clockOffset !== undefined) {
  shiftClock(SETTINGS.clockOffset);
  listTimers();
}
serveControl();
