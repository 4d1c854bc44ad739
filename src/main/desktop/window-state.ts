import { type BrowserWindow, powerMonitor } from "electron";
import type { PushChannel } from "../../page-api/channels";
import type { WindowState } from "../../page-api/types";

const CHANNEL: PushChannel = "terminal:window:state";

/** Tells the page whether its window is maximized and can be seen: after each change, and when a page has loaded. */
export function tellWindowState(window: BrowserWindow, system: Pick<typeof powerMonitor, "on"> = powerMonitor): void {
  const known = { maximized: false, isShown: false, isLocked: false };
  const state = (): WindowState => ({ maximized: known.maximized, seen: known.isShown && !known.isLocked });
  const push = () => {
    try {
      window.webContents.send(CHANNEL, state());
    } catch {
      // Ignore the error: the page is gone, and the next page gets the state when it has loaded.
    }
  };
  const become = (change: Partial<typeof known>) => () => {
    const { maximized, seen } = state();
    Object.assign(known, change);
    if (state().maximized !== maximized || state().seen !== seen) push();
  };
  window.on("maximize", become({ maximized: true }));
  window.on("unmaximize", become({ maximized: false }));
  window.on("show", become({ isShown: true }));
  window.on("restore", become({ isShown: true }));
  // When a full-screen window comes back from the taskbar, Windows sends only this event. A focused window also shows
  // that the screen isn't locked.
  window.on("focus", become({ isShown: true, isLocked: false }));
  window.on("hide", become({ isShown: false }));
  window.on("minimize", become({ isShown: false }));
  // Treat a locked screen like a hidden window, because Windows still reports the window as shown, often for a whole
  // night.
  system.on("lock-screen", become({ isLocked: true }));
  system.on("unlock-screen", become({ isLocked: false }));
  window.webContents.on("did-finish-load", push);
}
