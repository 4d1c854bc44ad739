import { randomUUID } from "node:crypto";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { app, type BrowserWindow, powerMonitor, session } from "electron";
import { PAGE_ORIGIN } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { within } from "../within";

const CARRIED = "storage-carried";
const LAST_WRITE = "terminal.last-write";
/** A disk that hangs must not keep the program from ending for good. */
const STORE_LIMIT_MS = 10_000;
const LOOK_MS = 50;

/** Must happen before the shell is ready. */
export function writePageStorageSoon(): void {
  // Without it a busy page's storage reaches the disk once a minute; with it a second after each change.
  app.commandLine.appendSwitch("enable-aggressive-domstorage-flushing");
}

/**
 * Completes once all that the page holds back or has just changed lies on the disk. The browser keeps the storage in a
 * process of its own, whose end it hastens without asking what it still had to write. It never tells when it has
 * written either; so the page writes a mark after everything else, and the mark is looked for in the storage's files.
 */
export async function storePage(window: BrowserWindow | null): Promise<void> {
  const stored = Promise.all([writePage(window), session.defaultSession.cookies.flushStore()]);
  try {
    if (!(await within(STORE_LIMIT_MS, stored))) throw new Error("no answer");
  } catch (failure) {
    warn("window", "the page's last changes may be lost:", messageOf(failure));
  }
}

async function writePage(window: BrowserWindow | null): Promise<void> {
  if (!window || window.isDestroyed()) return;
  const mark = randomUUID();
  const limit = performance.now() + STORE_LIMIT_MS;
  // What the page holds back it stores when it is left. The mark stands there twice, as the files are written in blocks
  // and the end of one may cut it.
  await window.webContents.executeJavaScript(
    `dispatchEvent(new Event("pagehide")); localStorage.setItem("${LAST_WRITE}", "${mark}${mark}")`,
  );
  do {
    session.defaultSession.flushStorageData();
    await setTimeout(LOOK_MS);
    if (await isOnDisk(mark)) return;
  } while (performance.now() < limit);
  throw new Error("they are not on the disk");
}

async function isOnDisk(text: string): Promise<boolean> {
  const files = await readdir(storageFolder(), { recursive: true, withFileTypes: true }).catch(() => []);
  const reads = files.filter((file) => file.isFile()).map((file) => readFile(join(file.parentPath, file.name)));
  // Some are locked, and others go while the storage tidies up.
  return (await Promise.allSettled(reads)).some((read) => read.status === "fulfilled" && read.value.includes(text));
}

const storageFolder = (dataFolder = app.getPath("userData")) =>
  join(session.defaultSession.storagePath ?? dataFolder, "Local Storage");

/** The system gives its programs little time to end, and some systems none. */
export function storeAtShutdown(window: BrowserWindow): void {
  window.on("query-session-end", () => void storePage(window));
  window.on("session-end", () => session.defaultSession.flushStorageData());
  powerMonitor.removeListener("shutdown", quitInOrder);
  powerMonitor.on("shutdown", quitInOrder);
}

function quitInOrder(event?: Electron.Event): void {
  event?.preventDefault();
  app.quit();
}

/**
 * Earlier versions showed the page as a file, and a page sees only the storage of its own address. So what such a page
 * had kept is carried over, once; there it stays as well, for whoever goes back to the version before.
 */
export async function carryOldStorage(window: BrowserWindow, dataFolder = app.getPath("userData")): Promise<void> {
  const done = join(dataFolder, "page-storage-carried");
  if (existsSync(done)) return;
  const hasStorage = existsSync(storageFolder(dataFolder));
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
