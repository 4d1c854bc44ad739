import { app } from "./app";
import { allowUpdates } from "./auto-updater";
import { BrowserWindow } from "./browser-window";
import { chromium } from "./chromium";
import type { ShiftedClock } from "./clock-shift";
import { Menu, type MenuItem } from "./menu";
import { boxes, opened, pressInBox } from "./outside";
import { runDueTimers } from "./timers";
import { Tray } from "./tray";

export interface MenuView {
  id: string;
  label: string;
  items?: MenuView[];
}

const view = (items: readonly MenuItem[]): MenuView[] =>
  items
    .filter(({ visible, type }) => visible && type !== "separator")
    .map(({ id, label, submenu }) => ({ id, label, ...(submenu && { items: view(submenu.items) }) }));

/** Clicks a menu item, which is given by its id or label. */
function click(menu: Menu | null | undefined, name: string): void {
  const item = menu?.flat().find(({ id, label }) => id === name || label === name);
  if (!item) throw new Error(`No menu item '${name}'`);
  item.click();
}

const tray = () => [...Tray.all][0];
const menu = () => BrowserWindow.getAllWindows()[0]?.webContents.menu;

/**
 * The functions that a test or a start script can call from its own process. They do what a user or the system does
 * outside the page.
 */
export const control = {
  windows: () =>
    BrowserWindow.getAllWindows().map((window) => ({
      isVisible: window.isVisible(),
      hasMenu: window.webContents.menu !== null,
    })),
  /** Presses the close button of the first window. */
  closeWindow: () => BrowserWindow.getAllWindows()[0]?.close(),
  /** Simulates a press somewhere in the first window. */
  pressWindow: () => void BrowserWindow.getAllWindows()[0]?.webContents.press(),
  menu: () => view(menu()?.items ?? []),
  clickMenu: (name: string) => click(menu(), name),
  /** Returns the context menu that was opened last. */
  popup: () => view(Menu.popped?.items ?? []),
  clickPopup: (name: string) => click(Menu.popped, name),
  tray: () => {
    const shown = tray();
    return shown && { tooltip: shown.tooltip };
  },
  clickTray: (name?: string) => void (name === undefined ? tray()?.emit("click") : click(tray()?.menu, name)),
  opened: () => opened,
  boxes: () => boxes,
  /** Presses a button in the open message box. If no box is open, presses the button in the next one. */
  answerBox: pressInBox,
  setClockOffset(ms: number) {
    (globalThis as ShiftedClock).__clockOffset = ms;
  },
  runDueTimers,
  allowUpdates,
  /**
   * Returns a PNG of the main window in base64, as soon as the page is complete. The argument is a script that checks
   * this in the page: it returns the names of the missing parts, or "" if nothing is missing.
   */
  picture: settledPicture,
  /** Returns the address for debugging the browser, as soon as the main window has its page. */
  async debugAddress(): Promise<string> {
    while (!BrowserWindow.getAllWindows()[0]?.webContents.getURL())
      await new Promise((resolve) => setTimeout(resolve, 10));
    return chromium.debugAddress();
  },
  /**
   * Resolves when the main window's page contains an element for the selector. No test tool has to be connected to the
   * page for this.
   */
  async untilShown(selector: string): Promise<void> {
    const look = `Boolean(document.querySelector(${JSON.stringify(selector)}))`;
    const page = () => BrowserWindow.getAllWindows()[0]?.webContents;
    while (!page()?.getURL() || !(await page()?.evaluate(look)))
      await new Promise((resolve) => setTimeout(resolve, 10));
  },
  /** Returns the processor time that the main process has used since its start, in ms. */
  cpuTime: () => Object.values(process.cpuUsage()).reduce((sum, time) => sum + time, 0) / 1_000,
  quit: () => app.quit(),
  /**
   * Simulates the end of the Windows session: asks all windows, tells them about the end, and then kills all processes.
   * Windows gives the program a few seconds. Here the program's clock runs slower, so that a busy computer has enough
   * time.
   */
  async endSession(): Promise<void> {
    const tell = (event: string) => {
      for (const window of BrowserWindow.getAllWindows()) window.emit(event, { reasons: ["shutdown"] });
    };
    // Wait until all pages have loaded, because Electron runs no scripts in a page that is still loading.
    await Promise.all(BrowserWindow.getAllWindows().map(({ webContents }) => webContents.executeJavaScript("0")));
    tell("query-session-end");
    await new Promise((resolve) => setImmediate(resolve));
    const since = performance.now();
    const now = performance.now.bind(performance);
    performance.now = () => since + (now() - since) / 30;
    tell("session-end");
    await chromium.kill();
    process.kill(process.pid, "SIGKILL");
  },
};

export type Control = typeof control;

const LOOK_MS = 200;
/** The page must be complete in this many consecutive checks before the picture is taken. */
const CALM_LOOKS = 10;
/** How long to wait for a complete page before giving up. This is long, because the computer may be busy. */
const PICTURE_LIMIT_MS = 120_000;

async function settledPicture(missingParts: string): Promise<string> {
  const page = () => BrowserWindow.getAllWindows()[0]?.webContents;
  const pass = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const end = performance.now() + PICTURE_LIMIT_MS;
  let missing: unknown;
  for (let calm = 0; calm < CALM_LOOKS; calm = missing === "" ? calm + 1 : 0) {
    if (performance.now() > end) throw new Error(`The window still lacks ${missing}`);
    await pass(LOOK_MS);
    const look = page()?.getURL() ? page()?.evaluate(missingParts) : undefined;
    // A page that hangs gives no answer, and a page that is being replaced gives an error. So treat both as missing.
    missing = (await Promise.race([look?.catch(() => {}), pass(PICTURE_LIMIT_MS)])) ?? "its page";
  }
  return (await page()?.captureWindow())?.toPNG().toString("base64") ?? "";
}

interface Call {
  id: number;
  name: keyof Control;
  args: unknown[];
}

/** Answers the process that started this one, if it opened a message channel. Exits when the channel is closed. */
export function serveControl(): void {
  if (!process.send) return;
  process.on("message", async ({ id, name, args }: Call) => {
    try {
      const answer = await (control[name] as (...args: unknown[]) => unknown)(...args);
      process.send?.({ id, answer });
    } catch (error) {
      process.send?.({ id, error: String(error) });
    }
  });
  process.on("disconnect", () => process.exit(1));
}
