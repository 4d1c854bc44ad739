import { type BrowserWindow, dialog } from "electron";
import { hostTexts } from "../host-texts";
import { warn } from "../log/logger";

const PERIOD_MS = 60_000;
const LOADS_IN_PERIOD = 3;

/**
 * Loads a page again whose process died: at once, but one that dies each time only a few times a minute, so that it
 * doesn't take the machine from the bridge. Whoever looks at the window needn't wait.
 */
export function keepPageAlive(window: BrowserWindow, load: () => void): void {
  let loads: number[] = [];
  let timer: NodeJS.Timeout | undefined;

  const revive = () => {
    if (!timer) return;
    clearTimeout(timer);
    timer = undefined;
    if (window.isDestroyed()) return;
    loads = [...loads, performance.now()].slice(-LOADS_IN_PERIOD);
    load();
  };
  window.webContents.on("render-process-gone", (_event, { reason, exitCode }) => {
    warn("window", `renderer process gone: ${reason} (${exitCode})`);
    const [first = 0] = loads;
    const wait = loads.length < LOADS_IN_PERIOD ? 0 : Math.max(0, first + PERIOD_MS - performance.now());
    // Never from within the event: the shell is still taking the dead page down.
    clearTimeout(timer);
    timer = setTimeout(revive, wait);
  });
  window.on("show", revive);
  window.on("focus", revive);
  offerEnd(window);
}

/** A page that hangs doesn't die by itself, and only its user knows whether it is worth waiting for. */
function offerEnd(window: BrowserWindow): void {
  const contents = window.webContents;
  let box: AbortController | undefined;
  const withdraw = () => box?.abort();
  contents.on("responsive", withdraw);
  contents.on("render-process-gone", withdraw);
  contents.on("unresponsive", async () => {
    // The shell tells it again with every further click.
    if (box) return;
    box = new AbortController();
    const { signal } = box;
    const { title, message, detail, reload, wait } = hostTexts().hanging;
    const options = {
      type: "warning" as const,
      title,
      message,
      detail,
      buttons: [reload, wait],
      defaultId: 0,
      cancelId: 1,
    };
    try {
      const { response } = await dialog.showMessageBox(window, { ...options, noLink: true, signal });
      if (response !== 0 || signal.aborted) return;
      warn("window", "the page hangs and is loaded anew");
      contents.forcefullyCrashRenderer();
    } catch {
      // The window was closed under the box.
    } finally {
      box = undefined;
    }
  });
}
