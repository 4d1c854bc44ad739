import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { app, type BrowserWindow, powerMonitor, session } from "electron";
import { PAGE_ORIGIN } from "../config";

const CARRIED = "storage-carried";

/** Must happen before the shell is ready. */
export function writePageStorageSoon(): void {
  // Without it a busy page's storage reaches the disk once a minute; with it a second after each change.
  app.commandLine.appendSwitch("enable-aggressive-domstorage-flushing");
}

/** The system ends its programs without waiting for what they still mean to write. */
export function flushAtShutdown(window: BrowserWindow): void {
  window.on("session-end", flushNow);
  powerMonitor.removeListener("shutdown", flushNow);
  powerMonitor.on("shutdown", flushNow);
}

function flushNow(): void {
  session.defaultSession.flushStorageData();
  session.defaultSession.cookies.flushStore().catch(() => {});
}

/**
 * Earlier versions showed the page as a file, and a page sees only the storage of its own address. So what such a page
 * had kept is carried over, once; there it stays as well, for whoever goes back to the version before.
 */
export async function carryOldStorage(window: BrowserWindow, dataFolder = app.getPath("userData")): Promise<void> {
  const done = join(dataFolder, "page-storage-carried");
  if (existsSync(done)) return;
  const hasStorage = existsSync(join(session.defaultSession.storagePath ?? dataFolder, "Local Storage"));
  if (!hasStorage || (await carry(window, dataFolder))) writeFileSync(done, "");
}

/**
 * Whether an earlier start had done it. Storage reaches the disk later than a file does, so its own last entry tells:
 * cut off before that, the next start carries all of it again.
 */
async function carry(window: BrowserWindow, dataFolder: string): Promise<boolean> {
  // Any file will do, but none inside the program's archive: only this program's own protocol reads there.
  const oldPlace = join(dataFolder, "old-page.html");
  writeFileSync(oldPlace, "<!doctype html>");
  try {
    await window.loadURL(pathToFileURL(oldPlace).href);
    const entries: unknown = await window.webContents.executeJavaScript("Object.entries(localStorage)");
    await window.loadURL(`${PAGE_ORIGIN}/empty.html`);
    return await window.webContents.executeJavaScript(`(() => {
      if (localStorage.getItem("${CARRIED}") !== null) return true;
      for (const [key, text] of ${JSON.stringify(entries)}) localStorage.getItem(key) ?? localStorage.setItem(key, text);
      localStorage.setItem("${CARRIED}", "");
      return false;
    })()`);
  } finally {
    rmSync(oldPlace, { force: true });
  }
}
