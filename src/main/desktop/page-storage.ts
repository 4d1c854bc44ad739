import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { app, type BrowserWindow, powerMonitor, session } from "electron";
import { PAGE_ORIGIN } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { discard } from "../patient-files";
import { within } from "../within";
import { keptStorage } from "./kept-storage";

/** The time limit for storing the page's data, so that a hanging page or disk can't keep the program from ending. */
const STORE_LIMIT_MS = 10_000;
const LOOK_MS = 50;
/**
 * How long the program may delay the end of a Windows session to store the page's data. Windows kills programs that
 * take longer than some seconds.
 */
const HOLD_AT_SESSION_END_MS = 2_000;

/** Writes the page's unsaved changes to the disk. Resolves when they are written, or when the time limit is over. */
export async function storePage(window: BrowserWindow | null): Promise<void> {
  const stored = Promise.all([takeLastChanges(window), session.defaultSession.cookies.flushStore()]);
  try {
    if (!(await within(STORE_LIMIT_MS, stored))) throw new Error("no answer");
  } catch (failure) {
    warn("window", "the page's last changes may be lost:", messageOf(failure));
  }
  // Another program may be blocking the file for a moment, so `keep` tries again for some seconds.
  if (!keptStorage.keepNow()) await within(STORE_LIMIT_MS, keptStorage.keep([]));
}

async function takeLastChanges(window: BrowserWindow | null): Promise<void> {
  // A crashed page never answers. Its changes were already sent, except for those of the last moment.
  if (!window || window.isDestroyed() || window.webContents.isCrashed()) return;
  // This event makes the page send its pending changes. They arrive before this call returns.
  await window.webContents.executeJavaScript('dispatchEvent(new Event("pagehide"))');
}

/**
 * Stores the page's data when the system shuts down, because some systems leave programs little or no time for a normal
 * quit. Windows first asks with one event, and kills this process right after the handlers of the second event.
 */
export function storeAtShutdown(window: BrowserWindow): void {
  window.on("query-session-end", () => void storePage(window));
  window.on("session-end", () => {
    const limit = performance.now() + HOLD_AT_SESSION_END_MS;
    while (!keptStorage.keepNow() && performance.now() < limit) standStill(LOOK_MS);
  });
  powerMonitor.removeListener("shutdown", quitInOrder);
  powerMonitor.on("shutdown", quitInOrder);
}

function standStill(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

function quitInOrder(event?: Electron.Event): void {
  event?.preventDefault();
  app.quit();
}

/**
 * Copies the stored data of earlier program versions, which loaded the page from a file. The browser keeps separate
 * data for each origin. The old data also stays in its place, for users who go back to the earlier version.
 */
export async function carryOldStorage(window: BrowserWindow): Promise<void> {
  if (!hasBrowserStorage() || (await keptStorage.all()) !== null) return;
  // The browser gives the old data only to a page that is loaded from a file. So create an empty file and load it. The
  // file must be outside the program's archive, because the browser can't load a file from inside the archive.
  const oldPlace = join(app.getPath("userData"), "old-page.html");
  writeFileSync(oldPlace, "<!doctype html>");
  try {
    await window.loadURL(pathToFileURL(oldPlace).href);
    const entries: unknown = await window.webContents.executeJavaScript("Object.entries(localStorage)");
    await window.loadURL(`${PAGE_ORIGIN}/empty.html`);
    // Copy the entries only once: an earlier version may already have copied them, and the user may have deleted some
    // since then.
    await window.webContents.executeJavaScript(`
      if (localStorage.getItem("storage-carried") === null) {
        for (const [key, text] of ${JSON.stringify(entries)}) localStorage.getItem(key) ?? localStorage.setItem(key, text);
        localStorage.setItem("storage-carried", "");
      }
    `);
  } finally {
    void discard(oldPlace);
  }
}

/**
 * Returns true if the browser has stored data of a page. The name of the data's folder depends on the browser version.
 */
function hasBrowserStorage(): boolean {
  const place = session.defaultSession.storagePath ?? app.getPath("userData");
  try {
    return readdirSync(place).some((name) => /^local ?storage/i.test(name));
  } catch {
    return false;
  }
}
