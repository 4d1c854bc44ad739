import { type BrowserWindow, powerMonitor } from "electron";
import type { PushChannel } from "../../page-api/channels";
import type { WindowState } from "../../page-api/types";

const CHANNEL: PushChannel = "terminal:window:state";

/** Tells the page how its window stands: at each change, and each new page once it listens. */
export function tellWindowState(window: BrowserWindow, system: Pick<typeof powerMonitor, "on"> = powerMonitor): void {
  const known = { maximized: false, isShown: false, isLocked: false };
  const state = (): WindowState => ({ maximized: known.maximized, seen: known.isShown && !known.isLocked });
  const push = () => {
    try {
      window.webContents.send(CHANNEL, state());
    } catch {
      // The page is gone; the next one is told.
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
  // All that Windows tells when a full screen comes back from the taskbar. And who works in it has unlocked the screen.
  window.on("focus", become({ isShown: true, isLocked: false }));
  window.on("hide", become({ isShown: false }));
  window.on("minimize", become({ isShown: false }));
  // Windows leaves the window shown behind the lock, often for the night.
  system.on("lock-screen", become({ isLocked: true }));
  system.on("unlock-screen", become({ isLocked: false }));
  window.webContents.on("did-finish-load", push);
}
