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

/** A page or disk that hangs must not keep the program from ending for good. */
const STORE_LIMIT_MS = 10_000;
const LOOK_MS = 50;
/** Windows ends programs that let it wait for more than some seconds. */
const HOLD_AT_SESSION_END_MS = 2_000;

/** Completes once all that the page holds back or has just changed lies on the disk. */
export async function storePage(window: BrowserWindow | null): Promise<void> {
  const stored = Promise.all([takeLastChanges(window), session.defaultSession.cookies.flushStore()]);
  try {
    if (!(await within(STORE_LIMIT_MS, stored))) throw new Error("no answer");
  } catch (failure) {
    warn("window", "the page's last changes may be lost:", messageOf(failure));
  }
  // Another program may hold the file up for moments.
  if (!keptStorage.keepNow()) await within(STORE_LIMIT_MS, keptStorage.keep([]));
}

async function takeLastChanges(window: BrowserWindow | null): Promise<void> {
  // A dead page never answers, and has handed over all but its last moment.
  if (!window || window.isDestroyed() || window.webContents.isCrashed()) return;
  // What it holds back it hands over when it is left, and that arrives before this answer does.
  await window.webContents.executeJavaScript('dispatchEvent(new Event("pagehide"))');
}

/**
 * The system gives its programs little time to end, and some systems none. Windows asks first, and ends this process
 * as soon as it has heard of the end.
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
 * Earlier versions showed the page as a file, and a page sees only the storage of its own address. So what such a page
 * had kept is carried over, once; there it stays as well, for whoever goes back to the version before.
 */
export async function carryOldStorage(window: BrowserWindow): Promise<void> {
  if (!hasBrowserStorage() || (await keptStorage.all()) !== null) return;
  // Any file will do, but none inside the program's archive: only this program's own protocol reads there.
  const oldPlace = join(app.getPath("userData"), "old-page.html");
  writeFileSync(oldPlace, "<!doctype html>");
  try {
    await window.loadURL(pathToFileURL(oldPlace).href);
    const entries: unknown = await window.webContents.executeJavaScript("Object.entries(localStorage)");
    await window.loadURL(`${PAGE_ORIGIN}/empty.html`);
    // A version between then and now may have carried them over already, and its user deleted some.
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

/** A folder or a database, as the browser's version has it. */
function hasBrowserStorage(): boolean {
  const place = session.defaultSession.storagePath ?? app.getPath("userData");
  try {
    return readdirSync(place).some((name) => /^local ?storage/i.test(name));
  } catch {
    return false;
  }
}
