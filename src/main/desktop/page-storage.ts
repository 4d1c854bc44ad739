import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { app, type BrowserWindow, powerMonitor, session } from "electron";
import { PAGE_ORIGIN } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { discard } from "../patient-files";
import { within } from "../within";

const CARRIED = "storage-carried";
const LAST_WRITE = "terminal.last-write";
/** A disk that hangs must not keep the program from ending for good. */
const STORE_LIMIT_MS = 10_000;
const LOOK_MS = 50;
/** Windows ends programs that let it wait for more than some seconds. */
const HOLD_AT_SESSION_END_MS = 2_000;

/** Written by the page after everything else it had to write. */
let lastMark: string | undefined;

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
  // A dead page never answers, and what it had written needs no more than this.
  if (window.webContents.isCrashed()) return session.defaultSession.flushStorageData();
  const mark = randomUUID();
  lastMark = mark;
  const limit = performance.now() + STORE_LIMIT_MS;
  // What the page holds back it stores when it is left. The mark stands there twice, as the files are written in blocks
  // and the end of one may cut it.
  await window.webContents.executeJavaScript(
    `dispatchEvent(new Event("pagehide")); localStorage.setItem("${LAST_WRITE}", "${mark}${mark}")`,
  );
  do {
    session.defaultSession.flushStorageData();
    await setTimeout(LOOK_MS);
    if (isOnDisk(mark)) return;
  } while (performance.now() < limit);
  throw new Error("they are not on the disk");
}

const isOnDisk = (text: string) =>
  storageFiles().some((file) => {
    try {
      return readFileSync(file).includes(text);
    } catch {
      // Some are locked, and others go while the storage tidies up.
      return false;
    }
  });

/** A folder of tables, or one database with its journal: that changes with the browser's version. */
function storageFiles(dataFolder = app.getPath("userData")): string[] {
  const place = session.defaultSession.storagePath ?? dataFolder;
  const databases = filesIn(place).filter((file) => basename(file).startsWith("LocalStorage"));
  return [...filesIn(join(place, "Local Storage", "leveldb")), ...databases];
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder).map((name) => join(folder, name));
  } catch {
    return [];
  }
}

/**
 * The system gives its programs little time to end, and some systems none. Windows asks first, and ends this process
 * as soon as it has heard of the end; page and storage are processes of their own, and write until then.
 */
export function storeAtShutdown(window: BrowserWindow): void {
  window.on("query-session-end", () => void storePage(window));
  window.on("session-end", () => {
    const limit = performance.now() + HOLD_AT_SESSION_END_MS;
    do {
      session.defaultSession.flushStorageData();
      standStill(LOOK_MS);
    } while (!(lastMark && isOnDisk(lastMark)) && performance.now() < limit);
  });
  powerMonitor.removeListener("shutdown", quitInOrder);
  powerMonitor.on("shutdown", quitInOrder);
}

/** Leaves the processor to those who write. */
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
  const dataFolder = app.getPath("userData");
  const done = join(dataFolder, "page-storage-carried");
  if (existsSync(done)) return;
  const hasStorage = storageFiles(dataFolder).length > 0;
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
    void discard(oldPlace);
  }
}
