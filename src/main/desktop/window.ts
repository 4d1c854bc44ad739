import { BrowserWindow, type Rectangle, screen } from "electron";
import { isOwnPage, PAGE_SWITCH } from "../../page-api/own-page";
import { APP_URL, PAGE_SCRIPT, PAGE_URL, WINDOW_ICON } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { keepPageAlive } from "./page-revival";
import { carryOldStorage, storeAtShutdown } from "./page-storage";
import { applyContentsHardening } from "./security";
import { initialBounds, needsMaximum } from "./window-bounds";
import { tellWindowState } from "./window-state";

let mainWindow: BrowserWindow | null = null;
let mayClose = false;

/** Creates the main window. If the window exists already, shows it, even if `startHidden` is true. */
export function create({ startHidden = false } = {}): BrowserWindow {
  const existing = live();
  if (existing) {
    existing.show();
    existing.focus();
    return existing;
  }
  const window = new BrowserWindow({
    ...initialBounds(primaryWorkArea()),
    title: "Kestrova Terminal",
    icon: WINDOW_ICON,
    backgroundColor: "#0b0e14",
    darkTheme: true,
    show: false,
    autoHideMenuBar: false,
    // Hide the title bar only on macOS, because the menu bar is a part of it on other systems. The overlay tells the
    // page how much space the window's buttons need.
    ...(process.platform === "darwin" && { titleBarStyle: "hiddenInset", titleBarOverlay: true }),
    webPreferences: {
      preload: PAGE_SCRIPT,
      additionalArguments: [`--brantel-app-url=${APP_URL}`, `${PAGE_SWITCH}${PAGE_URL}`],
      nodeIntegration: false,
      contextIsolation: true,
      sandbox: true,
      webSecurity: true,
      allowRunningInsecureContent: false,
      experimentalFeatures: false,
      webviewTag: false,
      // Prices and alerts must go on while the window is covered or hidden in the tray.
      backgroundThrottling: false,
      spellcheck: false,
    },
  });
  mainWindow = window;
  applyContentsHardening(window.webContents);

  window.on("close", (event) => {
    if (mayClose) return;
    event.preventDefault();
    hide();
  });
  window.on("closed", () => {
    if (mainWindow === window) mainWindow = null;
  });
  tellWindowState(window);
  if (needsMaximum()) window.on("move", updateMaxToWorkArea);
  storeAtShutdown(window);
  keepPageAlive(window, () => loadPage(window));
  void open(window, startHidden);
  return window;
}

async function open(window: BrowserWindow, startHidden: boolean): Promise<void> {
  try {
    await carryOldStorage(window);
  } catch (failure) {
    // The next start of the program tries again.
    warn("window", "the former page's storage could not be carried over:", messageOf(failure));
  }
  if (window.isDestroyed()) return;
  if (!startHidden) window.once("ready-to-show", () => window.show());
  loadPage(window);
}

function loadPage(window: BrowserWindow): void {
  window.loadURL(PAGE_URL).catch(() => {});
}

export function get(): BrowserWindow | null {
  return mainWindow;
}

export function showOrFocus(): void {
  const window = live();
  if (!window) {
    create();
    return;
  }
  // If the window shows a website, load the terminal's page, because the website has no link back to that page.
  const address = window.webContents.getURL();
  if (/^https?:/.test(address) && !isOwnPage(address, PAGE_URL)) loadPage(window);
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) window.show();
  window.focus();
}

/** Hides the window in the tray. The page keeps running, because price alerts need it. */
export function hide(): void {
  const window = live();
  if (process.platform === "darwin" && window?.isFullScreen()) {
    // Leave the full screen first, because otherwise an empty black screen would stay.
    window.once("leave-full-screen", () => window.hide());
    window.setFullScreen(false);
  } else window?.hide();
}

/** Maximizes or restores the window. Returns true if the window is maximized now. */
export function toggleMaximize(): boolean {
  const window = live();
  if (!window) return false;
  if (window.isMaximized()) {
    window.unmaximize();
    return false;
  }
  window.maximize();
  return true;
}

/** Call when the program quits. From now on, closing the window no longer hides it in the tray. */
export function letClose(): void {
  mayClose = true;
}

const live = () => (mainWindow && !mainWindow.isDestroyed() ? mainWindow : null);

/**
 * Sets the window's maximum size to the work area of its display, so that a maximized window never covers the taskbar.
 */
function updateMaxToWorkArea(): void {
  const window = live();
  // Skip a maximized window, because some systems restore it when its maximum size changes.
  if (!window || window.isMaximized() || window.isFullScreen()) return;
  const area = workAreaForWindow(window);
  if (area) window.setMaximumSize(area.width, area.height);
}

function workAreaForWindow(window: BrowserWindow): Rectangle | null {
  try {
    return screen.getDisplayMatching(window.getBounds()).workArea;
  } catch {
    return primaryWorkArea();
  }
}

function primaryWorkArea(): Rectangle | null {
  try {
    return screen.getPrimaryDisplay().workArea;
  } catch {
    return null;
  }
}
