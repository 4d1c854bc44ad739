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
  enabled: boolean;
  checked: boolean;
  accelerator?: string;
  items?: MenuView[];
}

const view = (items: readonly MenuItem[]): MenuView[] =>
  items
    .filter(({ visible, type }) => visible && type !== "separator")
    .map(({ id, label, enabled, checked, accelerator, submenu }) => ({
      id,
      label,
      enabled,
      checked,
      ...(accelerator && { accelerator: String(accelerator) }),
      ...(submenu && { items: view(submenu.items) }),
    }));

/** An item by its id or its label. */
function click(menu: Menu | null | undefined, name: string): void {
  const item = menu?.flat().find(({ id, label }) => id === name || label === name);
  if (!item) throw new Error(`No menu item '${name}'`);
  item.click();
}

const tray = () => [...Tray.all][0];
/** The main window's. */
const menu = () => BrowserWindow.getAllWindows()[0]?.webContents.menu;

/** What a user or the system would do or see outside the page; whoever started the shell asks for it. */
export const control = {
  windows: () =>
    BrowserWindow.getAllWindows().map((window) => ({
      title: window.getTitle(),
      address: window.webContents.getURL(),
      isModal: window.isModal,
      isVisible: window.isVisible(),
      isMaximized: window.isMaximized(),
      isMinimized: window.isMinimized(),
      bounds: window.getBounds(),
      hasMenu: window.webContents.menu !== null,
    })),
  /** The close button of the first window. */
  closeWindow: () => BrowserWindow.getAllWindows()[0]?.close(),
  /** A press somewhere in the first window. */
  pressWindow: () => void BrowserWindow.getAllWindows()[0]?.webContents.press(),
  menu: () => view(menu()?.items ?? []),
  clickMenu: (name: string) => click(menu(), name),
  /** The menu beside the pointer after a right click. */
  popup: () => view(Menu.popped?.items ?? []),
  clickPopup: (name: string) => click(Menu.popped, name),
  tray: () => {
    const shown = tray();
    return shown && { tooltip: shown.tooltip, icon: shown.image.path, menu: view(shown.menu?.items ?? []) };
  },
  clickTray: (name?: string) => void (name === undefined ? tray()?.emit("click") : click(tray()?.menu, name)),
  opened: () => opened,
  boxes: () => boxes,
  /** Presses this button in the message box that stands open, else in the next one. */
  answerBox: pressInBox,
  setClockOffset(ms: number) {
    (globalThis as ShiftedClock).__clockOffset = ms;
  },
  runDueTimers,
  allowUpdates,
  /** PNG of the main window in base64, as soon as its page tells nothing that it lacks. */
  picture: settledPicture,
  /** Where a test finds the browser, once the main window has its page. */
  async debugAddress(): Promise<string> {
    while (!BrowserWindow.getAllWindows()[0]?.webContents.getURL())
      await new Promise((resolve) => setTimeout(resolve, 10));
    return chromium.debugAddress();
  },
  /** Resolves when the main window's page shows such an element. No test tool needs to look into the page for it. */
  async untilShown(selector: string): Promise<void> {
    const look = `Boolean(document.querySelector(${JSON.stringify(selector)}))`;
    const page = () => BrowserWindow.getAllWindows()[0]?.webContents;
    while (!page()?.getURL() || !(await page()?.evaluate(look)))
      await new Promise((resolve) => setTimeout(resolve, 10));
  },
  /** What the host has used of the processor since its start, in ms. */
  cpuTime: () => Object.values(process.cpuUsage()).reduce((sum, time) => sum + time, 0) / 1_000,
  quit: () => app.quit(),
  /**
   * Windows asks every window, tells them of the end, and takes all processes down as soon as that is handled. It leaves
   * them some seconds. What this machine gets done in those is chance, so they last longer here.
   */
  async endSession(): Promise<void> {
    const tell = (event: string) => {
      for (const window of BrowserWindow.getAllWindows()) window.emit(event, { reasons: ["shutdown"] });
    };
    // Whoever works in it has it loaded, and before that the shell runs no script there.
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
/** As often in a row must the page lack nothing. */
const CALM_LOOKS = 10;
/** Enough for a busy machine. */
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
    // A page that hangs gives no answer, and one that is just being replaced an error.
    missing = (await Promise.race([look?.catch(() => {}), pass(PICTURE_LIMIT_MS)])) ?? "its page";
  }
  return (await page()?.captureWindow())?.toPNG().toString("base64") ?? "";
}

interface Call {
  id: number;
  name: keyof Control;
  args: unknown[];
}

/** Serves the process that started this one, where it left a channel open, and ends with it. */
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
