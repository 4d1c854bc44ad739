import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { steadyNow } from "../../page-api/steady-clock";
import type { BridgeUpdateStatus, LifecycleResult } from "../../page-api/types";
import { log } from "../log/logger";
import { messageOf } from "../log/message-of";
import { discard } from "../patient-files";
import type { SendRequest } from "../server/http-exchange";
import { aktiveBasis, artifactUrl, decideUpdate, fetchManifest } from "./bridge-manifest";
import { checkPackage, install } from "./bridge-package";
import { httpDownloadToFile } from "./bridge-transfer";
import { type BridgeVersions, bridgeVersions } from "./bridge-versions";

const CHECK_DELAY_MS = 30_000;
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;
const AFTER_START_DELAY_MS = 4_000;
const MANIFEST_THROTTLE_MS = 30 * 60 * 1000;

export interface BridgeUpdaterDependencies {
  getManager: () => { getState(): string } | null;
  isTerminalUpdateReady: () => boolean;
  requestRestart: (version: string) => Promise<Pick<LifecycleResult, "ok" | "reason">>;
  broadcast: (status: BridgeUpdateStatus) => void;
}
type CycleReason = "startup" | "interval" | "after-login" | "manual";

/**
 * Keeps the bridge up to date: downloads, checks and installs new versions beside the old ones, and then restarts the
 * bridge.
 */
export class BridgeUpdater {
  private _dependencies: Partial<BridgeUpdaterDependencies> = {};
  private _status: BridgeUpdateStatus = { phase: "idle" };
  private _timers: NodeJS.Timeout[] = [];
  private _repetition: NodeJS.Timeout | undefined;
  private _inFlight = false;
  private _lastFetchAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly _versions: BridgeVersions = bridgeVersions,
    private readonly _send?: SendRequest,
    private readonly _feed: () => string = aktiveBasis,
  ) {}

  init(dependencies: Partial<BridgeUpdaterDependencies>): void {
    this._dependencies = dependencies;
    void this._versions.gc();
    this._timers = [
      setTimeout(() => void this.runCycle("startup"), CHECK_DELAY_MS),
      setInterval(() => void this.runCycle("interval"), CHECK_INTERVAL_MS),
    ];
  }

  /** Call when the bridge was started for a signed-in user. Looks for a newer bridge version a few seconds later. */
  triggerAfterLogin(): void {
    setTimeout(() => void this.runCycle("after-login"), AFTER_START_DELAY_MS);
  }

  checkNow(): BridgeUpdateStatus {
    void this.runCycle("manual");
    return this.getUpdateStatus();
  }

  getUpdateStatus(): BridgeUpdateStatus {
    return { ...this._status, activeVersion: this._versions.getActiveVersion() };
  }

  dispose(): void {
    for (const timer of this._timers) clearTimeout(timer);
    this._timers = [];
    clearTimeout(this._repetition);
  }

  /**
   * Checks for a new version of the bridge and installs it. Does nothing if another call is still running, or if the
   * last check was less than half an hour ago and `reason` isn't "manual".
   */
  async runCycle(reason: CycleReason): Promise<void> {
    if (this._inFlight) return;
    if (reason !== "manual" && steadyNow() - this._lastFetchAt < MANIFEST_THROTTLE_MS) return;
    // Set the time before the request, so that the pause before the next check also applies after a failed request.
    this._lastFetchAt = steadyNow();
    this._inFlight = true;
    try {
      this._setStatus({ phase: "checking", reason });
      await this._update();
    } catch (failure) {
      console.error(`[bridge-updater] cycle failed (${reason}):`, messageOf(failure));
      this._setStatus({ phase: "error", message: messageOf(failure) });
    } finally {
      this._inFlight = false;
    }
  }

  private async _update(): Promise<void> {
    const versions = this._versions;
    const send = this._send;
    const feed = this._feed();
    const manifest = await fetchManifest(feed, send).catch((failure) => {
      if (failure.code === 404) return null;
      // Try again later: after a sleep, the computer often has no network yet when a check is due.
      clearTimeout(this._repetition);
      this._repetition = setTimeout(() => void this.runCycle("interval"), MANIFEST_THROTTLE_MS);
      throw failure;
    });
    if (!manifest) return this._setStatus({ phase: "idle", note: "no_manifest" });
    const decision = decideUpdate(manifest.payload, versions);
    if (!decision.update) {
      const offered = decision.reason === "uptodate" ? { version: decision.manifest } : {};
      this._setStatus({ phase: "idle", note: decision.reason, ...offered });
      await versions.gc();
      return;
    }

    const { version, artifact, protocol } = decision;
    this._setStatus({ phase: "downloading", version, percent: 0 });
    const staging = versions.stagingDir();
    if (!staging) throw new Error("no_staging_dir");
    mkdirSync(staging, { recursive: true });
    const partFile = join(staging, `${version}.part`);
    await discard(partFile);
    try {
      const url = artifactUrl(artifact.url, feed);
      if (!url) throw new Error("artifact_url_invalid");
      await httpDownloadToFile(url, partFile, artifact.size, (percent) => this._progress(version, percent), send);
      this._setStatus({ phase: "verifying", version });
      await checkPackage(partFile, artifact);
      this._setStatus({ phase: "installing", version });
      await install({ version, partFile, artifact, protocol, outer: manifest.outer }, versions);
    } finally {
      await discard(partFile);
    }
    if (!(await this._activate(version))) return;
    // Delete old versions only now. Until the new version runs, the bridge may have to go back to the old one.
    await versions.syncRunKey(version);
    await versions.gc();
  }

  /**
   * Restarts the bridge with the new version. Returns true if the new version runs. If it can't run yet, the next start
   * of the bridge uses it.
   */
  private async _activate(version: string): Promise<boolean> {
    const { getManager, isTerminalUpdateReady, requestRestart } = this._dependencies;
    if (getManager?.()?.getState() !== "running" || !requestRestart) {
      this._setStatus({ phase: "staged", version });
      return false;
    }
    if (isTerminalUpdateReady?.()) {
      // Don't restart the bridge now, because the terminal's own update will restart it anyway.
      this._setStatus({ phase: "staged", version, reason: "deferred_terminal_update_ready" });
      return false;
    }
    const { ok, reason } = await requestRestart(version).catch(() => ({ ok: false, reason: "restart_threw" }));
    if (ok) this._setStatus({ phase: "updated", version });
    else if (reason === "restart_failed") this._setStatus({ phase: "error", version, message: "update_rolled_back" });
    else this._setStatus({ phase: "staged", version, reason: reason ?? "busy" });
    return ok;
  }

  private _progress(version: string, percent: number): void {
    if (percent !== this._status.percent) this._setStatus({ phase: "downloading", version, percent });
  }

  private _setStatus(status: BridgeUpdateStatus): void {
    this._status = status;
    const { phase, ...fields } = status;
    log("updater", phase, fields);
    try {
      this._dependencies.broadcast?.(status);
    } catch {
      // Ignore the error: a page that misses this message requests the update status later.
    }
  }
}

export const bridgeUpdater = new BridgeUpdater();
