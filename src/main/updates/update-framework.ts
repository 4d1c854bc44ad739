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

/** What the terminal uses of the installer framework. */
export interface UpdateFramework {
  /** False when the framework does not check who signed a downloaded installer. */
  readonly verifiesCodeSignature: boolean;
  listen(events: FrameworkEvents): void;
  setFeed(url: string): void;
  check(): Promise<unknown>;
  setInstallAtQuit(on: boolean): void;
  /** Runs the installer silently and starts the terminal again. Throws when the installer can't be started. */
  quitAndInstall(): void;
}

/** Loading it holds the host for a moment, in which a starting page would wait for its files and its first answers. */
const AFTER_START_MS = 5_000;

/** Loaded on demand: a terminal that never updates itself does not pay for it. */
export async function loadFramework(userAgent: string): Promise<UpdateFramework> {
  await setTimeout(AFTER_START_MS);
  // An import would not see the lazily made `autoUpdater` of this CommonJS package.
  const { autoUpdater } = createRequire(import.meta.url)("electron-updater") as typeof import("electron-updater");
  return adaptFramework(autoUpdater, userAgent);
}

export function adaptFramework(updater: AppUpdater, userAgent: string): UpdateFramework {
  updater.autoDownload = true;
  updater.autoInstallOnAppQuit = false;
  updater.allowDowngrade = false;
  updater.allowPrerelease = false;
  updater.requestHeaders = { "User-Agent": userAgent };
  // The framework waits for ever where nobody answers.
  updater.on("login", proxyLogin());
  // The program file of the new version may have another name, and this process still starts it again.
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
      // A download that fails is also told as an event.
      found?.downloadPromise?.catch(() => {});
    },
    setInstallAtQuit(on) {
      updater.autoInstallOnAppQuit = on;
      if (!on) return;
      // The framework looks at the switch only while it announces a download, when it is still off: catch up on that.
      if (process.platform === "darwin") nativeUpdater.checkForUpdates();
      else (updater as unknown as { addQuitHandler(): void }).addQuitHandler();
    },
    quitAndInstall() {
      let failure: Error | null = null;
      const note = (error: Error) => {
        failure = error;
      };
      // It reports an installer that would not start only as an event.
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
