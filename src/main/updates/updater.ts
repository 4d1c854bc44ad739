import { app } from "electron";
import type { TerminalUpdateStatus, UpdaterInstallResult } from "../../page-api/types";
import { IS_PRODUCTION, UPDATE_CHECK_INTERVAL_MS, UPDATES_URL, UPDATES_URLS } from "../config";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import { exchange, type SendRequest } from "../server/http-exchange";
import { within } from "../within";
import { sha512Base64File, verifyTerminalManifest } from "./manifest-verify";
import { type DownloadedUpdate, type FoundUpdate, loadFramework, type UpdateFramework } from "./update-framework";

const FIRST_CHECK_MS = 15_000;
const AUSWEICH_VERZOEGERUNG_MS = 1_000;
const TERMINAL_MANIFEST_MAX_BYTES = 65_536;
const TERMINAL_MANIFEST_TIMEOUT_MS = 20_000;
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

/** Keeps the terminal current. Nothing that it downloaded is installed before the signed manifest confirmed it. */
export class TerminalUpdater {
  private readonly options: UpdaterOptions;
  private status: TerminalUpdateStatus = { state: "idle", message: null };
  private readonly listeners = new Set<Listener>();
  private framework: UpdateFramework | null = null;
  private ready: Promise<void> | undefined;
  private disposed = false;
  private feedIndex = 0;
  private switchPending = false;
  private pending: { version: string | null; releaseNotes: string | null } = { version: null, releaseNotes: null };
  /** Counts the downloads, so that only the newest one's check decides. */
  private gate = 0;
  private passedGate = 0;
  private beforeInstall: BeforeInstall | null = null;
  private afterFailedInstall: () => unknown = () => {};
  private installInFlight = false;
  /** The installer has been called: what fails from here on is its failure, and not the feed's. */
  private isInstallerCalled = false;
  private isArmedForQuit = false;
  private quittingSince: number | null = null;
  private readonly timers = new Set<NodeJS.Timeout>();

  constructor(options: Partial<UpdaterOptions> = {}) {
    this.options = {
      production: IS_PRODUCTION,
      platform: process.platform,
      feeds: UPDATES_URLS.length > 0 ? UPDATES_URLS : [UPDATES_URL],
      load: loadFramework,
      log: logger,
      ...options,
    };
  }

  /** Completes once the framework is ready; nobody needs to wait for it. */
  init(): Promise<void> {
    this.ready = this.prepare();
    return this.ready;
  }

  private async prepare(): Promise<void> {
    const { production, platform, load } = this.options;
    if (!production) {
      return this.setStatus({ state: "disabled", message: "Updates deaktiviert (Development-Modus)." });
    }
    if (platform === "linux" && !process.env.APPIMAGE) {
      return this.setStatus({ state: "disabled", message: "Auto-Update nur in AppImage (Linux)." });
    }
    let framework: UpdateFramework;
    try {
      framework = await load(`BrantelTerminal/${app.getVersion()} (${platform})`);
    } catch (failure) {
      const message = `electron-updater nicht verfügbar: ${messageOf(failure)}`;
      return this.setStatus({ state: "error", message });
    }
    if (this.disposed) return;
    this.framework = framework;
    if (!framework.verifiesCodeSignature) console.warn("[updater] code-signature verification is disabled");
    framework.setFeed(this.aktiverFeed());
    framework.listen({
      checking: () => this.setStatus({ state: "checking" }),
      available: (update) => {
        this.remember(update);
        this.setStatus({ state: "available", ...this.pending });
      },
      notAvailable: () => {
        this.forget();
        this.setStatus({ state: "idle" });
      },
      progress: ({ percent, bytesPerSecond, transferred, total }) =>
        this.setStatus({
          state: "downloading",
          version: this.pending.version,
          percent: Math.round(percent || 0),
          bytesPerSecond: bytesPerSecond ?? null,
          transferred: transferred ?? null,
          total: total ?? null,
        }),
      downloaded: (update) => void this.downloaded(framework, update),
      error: (failure) => this.failed(failure),
    });
    this.timers.add(setTimeout(() => void this.check(), FIRST_CHECK_MS));
    this.timers.add(setInterval(() => void this.check(), UPDATE_CHECK_INTERVAL_MS));
  }

  /** Also calls back at once with the current status. */
  onStatus(listener: Listener): () => void {
    this.listeners.add(listener);
    tell(listener, this.status);
    return () => this.listeners.delete(listener);
  }

  getStatus(): TerminalUpdateStatus {
    return this.status;
  }

  checkNow(): TerminalUpdateStatus {
    void this.check();
    return this.status;
  }

  install(): UpdaterInstallResult {
    const { framework } = this;
    if (!framework) return { ok: false, error: "updater_not_initialized" };
    if (this.status.state !== "ready") return { ok: false, error: `not_ready (state=${this.status.state})` };
    if (this.installInFlight) return { ok: true, alreadyInProgress: true };
    this.installInFlight = true;
    this.quittingSince = Date.now();
    // The answer is to reach the page before the terminal closes.
    setImmediate(() => void this.quitAndInstall(framework));
    return { ok: true };
  }

  /** Runs before the installer: the bridge must have let go of its files. `undo` runs when the terminal stays after all. */
  setBeforeInstall(hook: BeforeInstall | null, undo: () => unknown = () => {}): void {
    this.beforeInstall = typeof hook === "function" ? hook : null;
    this.afterFailedInstall = undo;
  }

  /** Whether an ordinary quit runs the installer too. */
  installsAtQuit(): boolean {
    return this.isArmedForQuit;
  }

  isQuittingForUpdate(): boolean {
    return this.quittingSince !== null && Date.now() - this.quittingSince < QUITTING_WINDOW_MS;
  }

  /** The feed that answered last; the bridge's updates come from there too. */
  aktiverFeed(): string {
    return this.options.feeds[this.feedIndex] ?? this.options.feeds[0] ?? UPDATES_URL;
  }

  dispose(): void {
    this.disposed = true;
    for (const timer of this.timers) clearTimeout(timer);
    this.timers.clear();
    this.listeners.clear();
    this.framework = null;
    this.switchPending = false;
  }

  private async check(): Promise<void> {
    try {
      // The user may ask before the framework is there.
      await this.ready;
      await this.framework?.check();
    } catch (failure) {
      this.failed(failure);
    }
  }

  /** One failure may arrive twice, as a result and as an event: while a switch is pending the second is swallowed. */
  private failed(failure: unknown): void {
    if (this.isInstallerCalled) this.installFailed(failure);
    else if (this.disposed || this.switchPending) return;
    else if (!this.switchFeed(failure)) this.setStatus({ state: "error", message: messageOf(failure) });
  }

  private switchFeed(failure: unknown): boolean {
    if (this.feedIndex + 1 >= this.options.feeds.length) return false;
    const von = this.aktiverFeed();
    this.switchPending = true;
    this.feedIndex++;
    this.framework?.setFeed(this.aktiverFeed());
    this.options.log.warn("updater", "Update-Server nicht erreichbar — wechsle auf Ausweich-Feed", {
      von,
      nach: this.aktiverFeed(),
      error: messageOf(failure),
    });
    this.setStatus({ state: "checking", message: "Ausweich-Update-Server" });
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      this.switchPending = false;
      void this.check();
    }, AUSWEICH_VERZOEGERUNG_MS);
    this.timers.add(timer);
    return true;
  }

  private async downloaded(framework: UpdateFramework, update: DownloadedUpdate): Promise<void> {
    // A check that an earlier download passed says nothing about this file.
    this.armForQuit(framework, false);
    const gate = ++this.gate;
    const { version: knownVersion, releaseNotes: knownNotes } = this.pending;
    this.remember({ version: update.version ?? knownVersion, releaseNotes: update.releaseNotes ?? knownNotes });
    const { version, releaseNotes } = this.pending;
    this.setStatus({ state: "verifying", version });
    const failure = await this.verify(update).then(() => null, messageOf);
    if (gate !== this.gate || this.disposed) return;
    if (failure === null) {
      this.passedGate = gate;
      this.armForQuit(framework, true);
      this.options.log.log("updater", "manifest verified", { version });
      this.setStatus({ state: "ready", version, releaseNotes });
    } else {
      this.options.log.error("updater", "manifest verification FAILED — update blocked", { version, error: failure });
      this.forget();
      this.setStatus({ state: "error", message: `Update-Verifikation fehlgeschlagen: ${failure}` });
    }
  }

  private async verify(update: DownloadedUpdate): Promise<void> {
    const manifest = verifyTerminalManifest(await fetchTerminalManifest(this.aktiverFeed(), this.options.send));
    if (!manifest.ok) throw new Error(manifest.error);
    const { version, sha512 } = manifest.payload;
    if (version !== update.version) {
      throw new Error(`manifest_version_mismatch (manifest=${version}, update=${update.version})`);
    }
    if (typeof update.downloadedFile !== "string") throw new Error("downloaded_file_missing");
    if ((await sha512Base64File(update.downloadedFile)) !== sha512) throw new Error("sha512_mismatch");
  }

  private async quitAndInstall(framework: UpdateFramework): Promise<void> {
    const { log } = this.options;
    if (this.beforeInstall) {
      const end = await within(BEFORE_INSTALL_TIMEOUT_MS, outcomeOf(this.beforeInstall));
      if (end === "done") log.log("updater", "before-install hook done — installing");
      else if (!end) log.warn("updater", "before-install hook timed out — installing anyway");
      else log.error("updater", "before-install hook failed — installing anyway:", end.message);
    }
    try {
      // Another download may have taken the checked one's place meanwhile.
      if (this.gate !== this.passedGate) throw new Error("newer download not verified");
      this.isInstallerCalled = true;
      framework.quitAndInstall();
    } catch (failure) {
      this.installFailed(failure);
    }
  }

  /** One failure may arrive twice here as well. */
  private installFailed(failure: unknown): void {
    if (!this.installInFlight) return;
    this.quittingSince = null;
    this.installInFlight = false;
    this.isInstallerCalled = false;
    this.options.log.error("updater", "quit and install failed:", messageOf(failure));
    // A newer download tells its own state.
    if (this.gate === this.passedGate) this.setStatus({ state: "error", message: messageOf(failure) });
    void outcomeOf(async () => this.afterFailedInstall());
  }

  private armForQuit(framework: UpdateFramework, on: boolean): void {
    framework.setInstallAtQuit(on);
    this.isArmedForQuit = on;
  }

  private remember({ version, releaseNotes }: FoundUpdate): void {
    this.pending = {
      version: version ?? null,
      releaseNotes: typeof releaseNotes === "string" ? releaseNotes : null,
    };
  }

  private forget(): void {
    this.pending = { version: null, releaseNotes: null };
  }

  private setStatus(status: TerminalUpdateStatus): void {
    this.status = status;
    for (const listener of [...this.listeners]) tell(listener, status);
  }
}

export const terminalUpdater = new TerminalUpdater();

/** Throws an error whose message is the failure's code. */
export async function fetchTerminalManifest(feed: string, send?: SendRequest): Promise<Buffer> {
  const bounds = { timeoutMs: TERMINAL_MANIFEST_TIMEOUT_MS, maxBytes: TERMINAL_MANIFEST_MAX_BYTES };
  const url = `${feed}terminal-manifest.json`;
  const answer = await exchange({ url, cache: "no-store", only200: true, ...bounds }, send);
  if (!answer.failure) {
    if (answer.status !== 200) throw new Error(`manifest_http_${answer.status}`);
    return answer.body;
  }
  const codes = {
    create: `manifest_request_failed: ${answer.message}`,
    send: `manifest_request_failed: ${answer.message}`,
    timeout: "manifest_timeout",
    too_large: "manifest_too_large",
    response: `manifest_response_error: ${answer.message}`,
    network: `manifest_network_error: ${answer.message}`,
    redirect: "manifest_network_error: redirect",
  };
  throw new Error(codes[answer.failure]);
}

async function outcomeOf(hook: BeforeInstall): Promise<"done" | { message: string }> {
  try {
    await hook();
    return "done";
  } catch (failure) {
    return { message: messageOf(failure) };
  }
}

function tell(listener: Listener, status: TerminalUpdateStatus): void {
  try {
    listener(status);
  } catch {
    // One listener's failure is not the others'.
  }
}
