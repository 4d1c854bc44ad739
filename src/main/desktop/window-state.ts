import type { BrowserWindow } from "electron";
import type { PushChannel } from "../../page-api/channels";
import type { WindowState } from "../../page-api/types";

const CHANNEL: PushChannel = "terminal:window:state";

/** Tells the page how its window stands: at each change, and each new page once it listens. */
export function tellWindowState(window: BrowserWindow): void {
  let state: WindowState = { maximized: false, seen: false };
  const push = () => {
    try {
      window.webContents.send(CHANNEL, state);
    } catch {
      // The page is gone; the next one is told.
    }
  };
  const become = (change: Partial<WindowState>) => () => {
    const next = { ...state, ...change };
    if (next.maximized === state.maximized && next.seen === state.seen) return;
    state = next;
    push();
  };
  window.on("maximize", become({ maximized: true }));
  window.on("unmaximize", become({ maximized: false }));
  window.on("show", become({ seen: true }));
  window.on("restore", become({ seen: true }));
  // All that Windows tells when a full screen comes back from the taskbar.
  window.on("focus", become({ seen: true }));
  window.on("hide", become({ seen: false }));
  window.on("minimize", become({ seen: false }));
  window.webContents.on("did-finish-load", push);
}
