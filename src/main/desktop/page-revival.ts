import { type BrowserWindow, dialog } from "electron";
import { hostTexts } from "../host-texts";
import { warn } from "../log/logger";

const PERIOD_MS = 60_000;
const LOADS_IN_PERIOD = 3;

/**
 * Loads the page again when its process has crashed. A page that crashes again and again is loaded only three times a
 * minute, so that enough computing time is left for the bridge. If the user shows the window, the page is loaded at
 * once.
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
    // Don't load the page within the event, because Electron is still removing the crashed page.
    clearTimeout(timer);
    timer = setTimeout(revive, wait);
  });
  window.on("show", revive);
  window.on("focus", revive);
  offerEnd(window);
}

/** Asks the user whether to reload a page that hangs, because only the user knows whether waiting makes sense. */
function offerEnd(window: BrowserWindow): void {
  const contents = window.webContents;
  let box: AbortController | undefined;
  const withdraw = () => box?.abort();
  contents.on("responsive", withdraw);
  contents.on("render-process-gone", withdraw);
  contents.on("unresponsive", async () => {
    // Electron repeats this event with every further click, but the user must be asked only once.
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
      // Ignore the error: the window was closed while the dialog was open.
    } finally {
      box = undefined;
    }
  });
}
