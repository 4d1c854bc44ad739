import { createRequire } from "node:module";
import { setTimeout } from "node:timers/promises";
import { autoUpdater as nativeUpdater } from "electron";
import type { AppUpdater } from "electron-updater";
import { proxyLogin } from "../server/proxy-login";

export interface FoundUpdate {
  version?: string | null;
  releaseNotes?: unknown;
}
export interface DownloadedUpdate extends FoundUpdate {
  downloadedFile?: string;
}
export interface DownloadProgress {
  percent?: number;
  bytesPerSecond?: number;
  transferred?: number;
  total?: number;
}
export interface FrameworkEvents {
  checking(): void;
  available(update: FoundUpdate): void;
  notAvailable(): void;
  progress(progress: DownloadProgress): void;
  downloaded(update: DownloadedUpdate): void;
  error(failure: Error): void;
}

/** The part of electron-updater that the terminal uses. */
export interface UpdateFramework {
  /** False if electron-updater doesn't check the signature of a downloaded installer. */
  readonly verifiesCodeSignature: boolean;
  listen(events: FrameworkEvents): void;
  setFeed(url: string): void;
  check(): Promise<unknown>;
  setInstallAtQuit(on: boolean): void;
  /**
   * Runs the installer without any windows, and then starts the terminal again. Throws if the installer can't be
   * started.
   */
  quitAndInstall(): void;
}

/**
 * The wait before electron-updater is loaded. Loading blocks the main process for a moment, so an earlier load would
 * delay the page's start.
 */
const AFTER_START_MS = 5_000;

/** Loads electron-updater. Call only if this terminal updates itself, because loading blocks the main process. */
export async function loadFramework(userAgent: string): Promise<UpdateFramework> {
  await setTimeout(AFTER_START_MS);
  // Use `require`, because an `import` can't see the `autoUpdater` property of this CommonJS package.
  const { autoUpdater } = createRequire(import.meta.url)("electron-updater") as typeof import("electron-updater");
  return adaptFramework(autoUpdater, userAgent);
}

export function adaptFramework(updater: AppUpdater, userAgent: string): UpdateFramework {
  updater.autoDownload = true;
  updater.autoInstallOnAppQuit = false;
  updater.allowDowngrade = false;
  updater.allowPrerelease = false;
  updater.requestHeaders = { "User-Agent": userAgent };
  // Without this listener, electron-updater would wait forever for the sign-in to a proxy.
  updater.on("login", proxyLogin());
  // The new version's program file may have another name, and this process needs that name to start the new version.
  updater.on("appimage-filename-updated", (path) => {
    process.env.APPIMAGE = path;
  });
  return {
    verifiesCodeSignature: "verifyUpdateCodeSignature" in updater || process.platform === "darwin",
    listen(events) {
      updater.on("checking-for-update", events.checking);
      updater.on("update-available", events.available);
      updater.on("update-not-available", events.notAvailable);
      updater.on("download-progress", events.progress);
      updater.on("update-downloaded", events.downloaded);
      updater.on("error", events.error);
    },
    setFeed(url) {
      updater.setFeedURL({ provider: "generic", url, channel: "latest", useMultipleRangeRequest: true });
    },
    async check() {
      const found = await updater.checkForUpdates();
      // Ignore the error here, because a failed download is also reported as an event.
      found?.downloadPromise?.catch(() => {});
    },
    setInstallAtQuit(on) {
      updater.autoInstallOnAppQuit = on;
      if (!on) return;
      // electron-updater reads this switch only when a download is complete, but the switch is still off then. So do
      // now what electron-updater would have done.
      if (process.platform === "darwin") nativeUpdater.checkForUpdates();
      else (updater as unknown as { addQuitHandler(): void }).addQuitHandler();
    },
    quitAndInstall() {
      let failure: Error | null = null;
      const note = (error: Error) => {
        failure = error;
      };
      // If the installer doesn't start, electron-updater doesn't throw an error, but only sends an event.
      updater.once("error", note);
      try {
        updater.quitAndInstall(true, true);
      } finally {
        updater.removeListener("error", note);
      }
      if (failure) throw failure;
    },
  };
}
