import { app } from "electron";
import { steadyNow } from "../../page-api/steady-clock";
import type { TerminalUpdateStatus, UpdaterInstallResult } from "../../page-api/types";
import { IS_PRODUCTION, UPDATE_CHECK_INTERVAL_MS, UPDATES_URL, UPDATES_URLS } from "../config";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import type { SendRequest } from "../server/http-exchange";
import { within } from "../within";
import { confirmDownload } from "./confirm-download";
import { type DownloadedUpdate, type FoundUpdate, loadFramework, type UpdateFramework } from "./update-framework";

const FIRST_CHECK_MS = 15_000;
const AUSWEICH_VERZOEGERUNG_MS = 1_000;
/**
 * The wait after a check for updates that couldn't reach any update server. The wait is short at first, because a
 * computer may have no network right after it wakes up.
 */
const FIRST_REPEAT_MS = 30_000;
const REPEAT_MS = 5 * 60_000;
const BEFORE_INSTALL_TIMEOUT_MS = 12_000;
const QUITTING_WINDOW_MS = 120_000;

export interface UpdaterOptions {
  production: boolean;
  platform: NodeJS.Platform;
  feeds: readonly string[];
  load: (userAgent: string) => Promise<UpdateFramework>;
  send?: SendRequest;
  log: Pick<logger.Logger, "log" | "warn" | "error">;
}
type BeforeInstall = () => Promise<unknown>;
type Listener = (status: TerminalUpdateStatus) => void;

/** Keeps the terminal up to date. A download is only installed if the signed manifest contains its hash. */
export class TerminalUpdater {
  private readonly _options: UpdaterOptions;
  private _status: TerminalUpdateStatus = { state: "idle", message: null };
  private readonly _listeners = new Set<Listener>();
  private _framework: UpdateFramework | null = null;
  private _ready: Promise<void> | undefined;
  private _disposed = false;
  private _feedIndex = 0;
  private _switchPending = false;
  /**
   * True if no update server could be reached. The next check begins with the first server again, because perhaps only
   * this computer was offline.
   */
  private _beginsAnew = false;
  private _repeatMs = FIRST_REPEAT_MS;
  private _repetition: NodeJS.Timeout | undefined;
  private _pending: { version: string | null; releaseNotes: string | null } = { version: null, releaseNotes: null };
  /**
   * Increases with every offered or downloaded update. A file may be installed only if this number hasn't changed since
   * the file was checked, because a newer download may have replaced the file.
   */
  private _gate = 0;
  private _passedGate = 0;
  private _beforeInstall: BeforeInstall | null = null;
  private _afterFailedInstall: () => unknown = () => {};
  private _installInFlight = false;
  /** True once the installer has been started. Every later error then comes from the installer, not from a check. */
  private _isInstallerCalled = false;
  private _isArmedForQuit = false;
  private _quittingSince: number | null = null;
  private readonly _timers = new Set<NodeJS.Timeout>();

  constructor(options: Partial<UpdaterOptions> = {}) {
    this._options = {
      production: IS_PRODUCTION,
      platform: process.platform,
      feeds: UPDATES_URLS.length > 0 ? UPDATES_URLS : [UPDATES_URL],
      load: loadFramework,
      log: logger,
      ...options,
    };
  }

  /** Loads electron-updater and starts the regular checks for updates. Callers needn't wait for the result. */
  init(): Promise<void> {
    this._ready = this._prepare();
    return this._ready;
  }

  private async _prepare(): Promise<void> {
    const { production, platform, load } = this._options;
    if (!production) {
      return this._setStatus({ state: "disabled", message: "Updates deaktiviert (Development-Modus)." });
    }
    if (platform === "linux" && !process.env.APPIMAGE) {
      return this._setStatus({ state: "disabled", message: "Auto-Update nur in AppImage (Linux)." });
    }
    let framework: UpdateFramework;
    try {
      framework = await load(`BrantelTerminal/${app.getVersion()} (${platform})`);
    } catch (failure) {
      const message = `electron-updater nicht verfügbar: ${messageOf(failure)}`;
      return this._setStatus({ state: "error", message });
    }
    if (this._disposed) return;
    this._framework = framework;
    if (!framework.verifiesCodeSignature) console.warn("[updater] code-signature verification is disabled");
    framework.setFeed(this.aktiverFeed());
    framework.listen({
      checking: () => this._setStatus({ state: "checking" }),
      available: (update) => {
        // The new download can overwrite the file of an update that was already checked. So install nothing at the next
        // quit until the new file is checked, too.
        this._armForQuit(framework, false);
        this._gate++;
        this._remember(update);
        this._setStatus({ state: "available", ...this._pending });
      },
      notAvailable: () => {
        this._forget();
        this._setStatus({ state: "idle" });
      },
      progress: ({ percent, bytesPerSecond, transferred, total }) =>
        this._setStatus({
          state: "downloading",
          version: this._pending.version,
          percent: Math.round(percent || 0),
          bytesPerSecond: bytesPerSecond ?? null,
          transferred: transferred ?? null,
          total: total ?? null,
        }),
      downloaded: (update) => void this._downloaded(framework, update),
      error: (failure) => this._failed(failure),
    });
    this._timers.add(setTimeout(() => void this._check(), FIRST_CHECK_MS));
    this._timers.add(setInterval(() => void this._check(), UPDATE_CHECK_INTERVAL_MS));
  }

  /**
   * Registers a listener and calls it at once with the current status. Returns a function that ends the subscription.
   */
  onStatus(listener: Listener): () => void {
    this._listeners.add(listener);
    callListener(listener, this._status);
    return () => this._listeners.delete(listener);
  }

  getStatus(): TerminalUpdateStatus {
    return this._status;
  }

  checkNow(): TerminalUpdateStatus {
    void this._check();
    return this._status;
  }

  install(): UpdaterInstallResult {
    const framework = this._framework;
    if (!framework) return { ok: false, error: "updater_not_initialized" };
    if (this._status.state !== "ready") return { ok: false, error: `not_ready (state=${this._status.state})` };
    if (this._installInFlight) return { ok: true, alreadyInProgress: true };
    this._installInFlight = true;
    this._quittingSince = steadyNow();
    // Install later, so that the result reaches the page before the terminal closes.
    setImmediate(() => void this._quitAndInstall(framework));
    return { ok: true };
  }

  /**
   * `hook` runs before the installer. It must stop the bridge, because the installer can't replace files that are in
   * use. `undo` runs if the installation fails.
   */
  setBeforeInstall(hook: BeforeInstall | null, undo: () => unknown = () => {}): void {
    this._beforeInstall = typeof hook === "function" ? hook : null;
    this._afterFailedInstall = undo;
  }

  /** Returns true if an update will be installed when the user quits the program. */
  installsAtQuit(): boolean {
    return this._isArmedForQuit;
  }

  /**
   * Call when the user starts the program again during its quit. On Windows, the installer runs after the quit, and
   * closes every program in the terminal's folder, even one that was just started. So this function makes the installer
   * start the new version. Returns false if the caller must start the program itself.
   */
  restartByInstaller(): boolean {
    if (this._options.platform !== "win32" || !this._framework || !this._isArmedForQuit) return false;
    // Don't call `quitAndInstall` twice: electron-updater would start a second installer when the program quits.
    if (this._isInstallerCalled) return true;
    try {
      this._isInstallerCalled = true;
      this._framework.quitAndInstall();
      return true;
    } catch (failure) {
      this._options.log.error("updater", "quit and install failed:", messageOf(failure));
      return false;
    }
  }

  /** Returns true if the installer has been started and waits for the end of this program. */
  isInstallerCalled(): boolean {
    return this._isInstallerCalled;
  }

  isQuittingForUpdate(): boolean {
    return this._quittingSince !== null && steadyNow() - this._quittingSince < QUITTING_WINDOW_MS;
  }

  /** Returns the address of the update server that is in use. The bridge's updates come from the same server. */
  aktiverFeed(): string {
    return this._options.feeds[this._feedIndex] ?? this._options.feeds[0] ?? UPDATES_URL;
  }

  dispose(): void {
    this._disposed = true;
    for (const timer of this._timers) clearTimeout(timer);
    this._timers.clear();
    clearTimeout(this._repetition);
    this._listeners.clear();
    this._framework = null;
    this._switchPending = false;
  }

  private async _check(): Promise<void> {
    clearTimeout(this._repetition);
    try {
      // Wait until electron-updater is loaded, because the user may ask for a check while it is still loading.
      await this._ready;
      if (this._beginsAnew) this._takeFeed(0);
      await this._framework?.check();
      this._repeatMs = FIRST_REPEAT_MS;
    } catch (failure) {
      this._failed(failure);
      if (this._disposed || this._switchPending) return;
      // Try again soon, because the window shows an error until then, even if an update was ready before.
      clearTimeout(this._repetition);
      this._repetition = setTimeout(() => void this._check(), this._repeatMs);
      this._repeatMs = REPEAT_MS;
    }
  }

  /**
   * Handles a failure. electron-updater may report the same failure twice, as an event and as a rejected promise. After
   * the first report, `_switchFeed` waits a moment before it tries the next update server. Ignore all reports during
   * this wait.
   */
  private _failed(failure: unknown): void {
    if (this._isInstallerCalled) this._installFailed(failure);
    else if (this._disposed || this._switchPending) return;
    else if (!this._switchFeed(failure)) this._setStatus({ state: "error", message: messageOf(failure) });
  }

  private _switchFeed(failure: unknown): boolean {
    if (this._feedIndex + 1 >= this._options.feeds.length) {
      this._beginsAnew = true;
      return false;
    }
    const von = this.aktiverFeed();
    this._switchPending = true;
    this._takeFeed(this._feedIndex + 1);
    this._options.log.warn("updater", "Update-Server nicht erreichbar — wechsle auf Ausweich-Feed", {
      von,
      nach: this.aktiverFeed(),
      error: messageOf(failure),
    });
    this._setStatus({ state: "checking", message: "Ausweich-Update-Server" });
    const timer = setTimeout(() => {
      this._timers.delete(timer);
      this._switchPending = false;
      void this._check();
    }, AUSWEICH_VERZOEGERUNG_MS);
    this._timers.add(timer);
    return true;
  }

  private _takeFeed(index: number): void {
    this._beginsAnew = false;
    if (index === this._feedIndex) return;
    this._feedIndex = index;
    this._framework?.setFeed(this.aktiverFeed());
  }

  private async _downloaded(framework: UpdateFramework, update: DownloadedUpdate): Promise<void> {
    // The positive check of an earlier download doesn't count for this file, so don't install it at the next quit yet.
    this._armForQuit(framework, false);
    const gate = ++this._gate;
    const { version: knownVersion, releaseNotes: knownNotes } = this._pending;
    this._remember({ version: update.version ?? knownVersion, releaseNotes: update.releaseNotes ?? knownNotes });
    const { version, releaseNotes } = this._pending;
    this._setStatus({ state: "verifying", version });
    const { platform, send } = this._options;
    const failure = await confirmDownload(update, this.aktiverFeed(), platform, send).then(() => null, messageOf);
    if (gate !== this._gate || this._disposed) return;
    if (failure === null) {
      this._passedGate = gate;
      this._armForQuit(framework, true);
      this._options.log.log("updater", "manifest verified", { version });
      this._setStatus({ state: "ready", version, releaseNotes });
    } else {
      this._options.log.error("updater", "manifest verification FAILED — update blocked", { version, error: failure });
      this._forget();
      this._setStatus({ state: "error", message: `Update-Verifikation fehlgeschlagen: ${failure}` });
    }
  }

  private async _quitAndInstall(framework: UpdateFramework): Promise<void> {
    const { log } = this._options;
    if (this._beforeInstall) {
      const end = await within(BEFORE_INSTALL_TIMEOUT_MS, outcomeOf(this._beforeInstall));
      if (end === "done") log.log("updater", "before-install hook done — installing");
      else if (!end) log.warn("updater", "before-install hook timed out — installing anyway");
      else log.error("updater", "before-install hook failed — installing anyway:", end.message);
    }
    try {
      // Stop if a newer download has begun in the meantime, because it may have replaced the checked file.
      if (this._gate !== this._passedGate) throw new Error("newer download not verified");
      this._isInstallerCalled = true;
      framework.quitAndInstall();
    } catch (failure) {
      this._installFailed(failure);
    }
  }

  /** Handles a failure of the installer. The same failure may be reported twice, so the second report is ignored. */
  private _installFailed(failure: unknown): void {
    if (!this._installInFlight) return;
    this._quittingSince = null;
    this._installInFlight = false;
    this._isInstallerCalled = false;
    this._options.log.error("updater", "quit and install failed:", messageOf(failure));
    // If a newer download has begun, the status already describes that download, so don't replace the status.
    if (this._gate === this._passedGate) this._setStatus({ state: "error", message: messageOf(failure) });
    void outcomeOf(async () => this._afterFailedInstall());
  }

  private _armForQuit(framework: UpdateFramework, on: boolean): void {
    framework.setInstallAtQuit(on);
    this._isArmedForQuit = on;
  }

  private _remember({ version, releaseNotes }: FoundUpdate): void {
    this._pending = {
      version: version ?? null,
      releaseNotes: typeof releaseNotes === "string" ? releaseNotes : null,
    };
  }

  private _forget(): void {
    this._pending = { version: null, releaseNotes: null };
  }

  private _setStatus(status: TerminalUpdateStatus): void {
    this._status = status;
    for (const listener of [...this._listeners]) callListener(listener, status);
  }
}

export const terminalUpdater = new TerminalUpdater();

async function outcomeOf(hook: BeforeInstall): Promise<"done" | { message: string }> {
  try {
    await hook();
    return "done";
  } catch (failure) {
    return { message: messageOf(failure) };
  }
}

function callListener(listener: Listener, status: TerminalUpdateStatus): void {
  try {
    listener(status);
  } catch {
    // Ignore the error, so that the other listeners are still called.
  }
}
