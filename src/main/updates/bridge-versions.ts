import { createHash } from "node:crypto";
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import { BridgeRunKey } from "./bridge-run-key";
import { noteRunVersion, readLastRunVersion } from "./highest-run-version";
import { readJson, signedHash } from "./signed-hash";
import { hasRun, isMarkedBad, lastRun, markBad, markRan } from "./version-marks";
import { cmpVersion, isVersionText, NO_VERSION } from "./version-text";

const VERSION_JSON_MAX_CHARACTERS = 8_192;

export interface ManagedBridgeVersion {
  version: string;
  dir: string;
  binary: string;
}
export interface BridgeVersionsOptions {
  /** Returns the folder that contains one folder per version, or null if the data folder is unknown. */
  managedRoot: () => string | null;
  /** Returns the folder of the bridge that is shipped with the terminal. This folder is never changed. */
  seedDir: () => string | null;
  platform: NodeJS.Platform;
  runKey: Pick<BridgeRunKey, "version" | "pointTo">;
  log: (line: string) => void;
}

/**
 * The bridge programs on this computer: the shipped one (the seed) and newer, downloaded ones. The methods don't throw.
 * An unreadable or unsigned version is ignored, and the seed remains as the last choice.
 */
export class BridgeVersions {
  private readonly _options: BridgeVersionsOptions;
  /** For each version folder, whether its signature was valid at the last check. Only `getActiveVersion` reads this. */
  private readonly _seen = new Map<string, { stamp: string; valid: boolean }>();

  constructor(options: Partial<BridgeVersionsOptions> = {}) {
    const { platform = process.platform } = options;
    this._options = {
      managedRoot: () => folderIn(() => app.getPath("userData")),
      seedDir: () => folderIn(() => process.resourcesPath),
      platform,
      runKey: new BridgeRunKey({ platform }),
      log: (line) => logger.log("bridge-updater", line),
      ...options,
    };
  }

  /**
   * Returns the downloaded bridge program to start: the newest one with valid files. Returns null if none of them is
   * newer than the shipped program.
   */
  resolveManagedBinary(): { path: string; version: string } | null {
    const entry = this._newestValid((candidate) => this._verifyAndNote(candidate));
    return entry && { path: entry.binary, version: entry.version };
  }

  /** Returns the version of the bridge program that would be started now. */
  versionToStart(): string {
    return this.resolveManagedBinary()?.version ?? this.seedVersion();
  }

  /**
   * Returns the version of the bridge program that would be started now, for views and the log. Checks a program again
   * only if its files have changed.
   */
  getActiveVersion(): string {
    return this._newestValid((candidate) => this._verifiedBefore(candidate))?.version ?? this.seedVersion();
  }

  seedVersion(): string {
    return this.readVersionJson(this._options.seedDir())?.version ?? NO_VERSION;
  }

  /** Returns the path of the shipped program, or null if there is none. */
  seedBinary(): string | null {
    const dir = this._options.seedDir();
    const path = dir && join(dir, this.binaryName());
    return path && existsSync(path) ? path : null;
  }

  /**
   * Copies the shipped bridge program out of the terminal's folder, so that an installer can replace this folder while
   * the copy is running. Returns the path of the copy, or null if there is no copy.
   */
  copySeed(): string | null {
    const seed = this.seedBinary();
    const dir = this._inRoot("standalone");
    if (!seed || !dir) return null;
    const copy = join(dir, this.binaryName());
    try {
      mkdirSync(dir, { recursive: true });
      copyFileSync(seed, copy);
    } catch (failure) {
      // If an earlier copy is still running, it can't be replaced, but it can be used.
      this._options.log(`Kopie der Bridge fuer den Standalone-Start fehlgeschlagen: ${messageOf(failure)}`);
    }
    return existsSync(copy) ? copy : null;
  }

  binaryName(): string {
    return this._options.platform === "win32" ? "Brantel-Bridge.exe" : "Brantel-Bridge";
  }

  managedRoot(): string | null {
    return this._options.managedRoot();
  }

  stagingDir(): string | null {
    return this._inRoot(".staging");
  }

  /** Returns the versions that aren't marked as bad and have all their files. The newest version comes first. */
  listManaged(): ManagedBridgeVersion[] {
    return this.listVersionDirs()
      .filter(({ version }) => !this.isBad(version))
      .map((entry) => ({ ...entry, binary: join(entry.dir, this.binaryName()) }))
      .filter(({ version, dir, binary }) => existsSync(binary) && this.readVersionJson(dir)?.version === version);
  }

  /** Returns all version folders, including unusable ones. The newest version comes first. */
  listVersionDirs(): { version: string; dir: string }[] {
    const root = this.managedRoot();
    if (!root) return [];
    try {
      return readdirSync(root, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() && isVersionText(entry.name))
        .map(({ name }) => ({ version: name, dir: join(root, name) }))
        .sort((a, b) => cmpVersion(b.version, a.version));
    } catch {
      return [];
    }
  }

  readVersionJson(dir: string | null): { version: string; [more: string]: unknown } | null {
    const record = dir && readJson(join(dir, "version.json"), VERSION_JSON_MAX_CHARACTERS);
    return record && isVersionText(record.version) ? { ...record, version: record.version } : null;
  }

  /**
   * Returns true if the folder has a signed manifest for this version, and the program file has the manifest's hash. So
   * a program that somebody else has put into the folder is never started.
   */
  verifyManaged({ version, dir, binary }: ManagedBridgeVersion): boolean {
    try {
      const expected = signedHash(dir, version, this._options.platform);
      if (!expected) return false;
      if (createHash("sha256").update(readFileSync(binary)).digest("hex") === expected) return true;
      console.warn(`[bridge-updater] sha256 mismatch for managed v${version} — refusing to spawn`);
    } catch (failure) {
      console.warn(`[bridge-updater] verifyManaged(${version}) failed: ${messageOf(failure)}`);
    }
    return false;
  }

  /** Returns the highest version of the bridge that has ever started successfully on this computer. */
  readHighwater(): string {
    return readLastRunVersion(this.managedRoot());
  }

  /** Call with the bridge's version each time the bridge has started successfully. */
  recordRunningVersion(version: string): void {
    if (!isVersionText(version)) return;
    void this.syncRunKey(version);
    const dir = this._inRoot(version);
    if (dir) markRan(dir);
    noteRunVersion(this.managedRoot(), version, this._options.log);
  }

  /**
   * Marks a version as bad for a week after a failed start. A version that has run before isn't marked, because its
   * failure may be a temporary problem.
   */
  noteFailedStart(version: string): void {
    const dir = isVersionText(version) ? this._inRoot(version) : null;
    if (!dir || hasRun(dir) || version === this.readHighwater()) return;
    this._options.log(`v${version} wurde nicht bereit — eine Woche gesperrt`);
    markBad(dir);
  }

  isBad(version: string): boolean {
    const dir = this._inRoot(version);
    const allow = () => this._options.log(`.bad-Marker v${version} abgelaufen — Version wieder zugelassen`);
    return dir !== null && isMarkedBad(dir, allow);
  }

  /**
   * Changes the entry in the Windows registry that starts the standalone bridge at the login, so that the entry starts
   * this version. Does nothing if there is no such entry.
   */
  async syncRunKey(version: string): Promise<void> {
    const root = this.managedRoot();
    if (!root || !isVersionText(version)) return;
    try {
      const before = await this._options.runKey.version(root);
      const binary = join(root, version, this.binaryName());
      if (!before || before === version || !existsSync(binary)) return;
      await this._options.runKey.pointTo(binary);
      this._options.log(`Run-Key nachgezogen: v${before} → v${version}`);
    } catch (failure) {
      this._options.log(`Run-Key-Nachzug fehlgeschlagen: ${messageOf(failure)}`);
    }
  }

  /**
   * Deletes old versions. Keeps the version that starts next, the newest version below it, the version that ran last,
   * and the version that starts at the Windows login. Also keeps versions that are marked as bad, because without the
   * mark they would be downloaded again.
   */
  async gc(): Promise<void> {
    const root = this.managedRoot();
    if (!root) return;
    // Delete unfinished downloads before the first `await`. Later, this could delete a download that has just begun.
    remove(join(root, ".staging"));
    if (this.listVersionDirs().length < 2) return;
    let autostart: string | null;
    try {
      autostart = await this._options.runKey.version(root);
    } catch (failure) {
      // Keep all versions, because it is unknown which of them Windows starts at the login.
      this._options.log(`gc: Run-Key nicht lesbar, alle Versionen bleiben: ${messageOf(failure)}`);
      return;
    }
    this._removeOld(autostart);
  }

  private _removeOld(autostart: string | null): void {
    const found = this.listVersionDirs();
    const active = this.versionToStart();
    const fallback = found.find(({ version }) => cmpVersion(version, active) < 0)?.version;
    const keep = new Set([active, fallback ?? NO_VERSION, lastRun(found) ?? this.readHighwater()]);
    keep.delete(NO_VERSION);
    const kept = `keep=${[...keep].join(",")}${autostart ? `, runkey=v${autostart}` : ""}`;
    for (const { version, dir } of found) {
      if (keep.has(version) || version === autostart || this.isBad(version)) continue;
      this._options.log(`gc: loesche v${version} (${kept})`);
      remove(dir);
      if (existsSync(dir)) this._options.log(`gc: v${version} NICHT vollstaendig entfernt (gelockt?)`);
    }
  }

  private _newestValid(isValid: (entry: ManagedBridgeVersion) => boolean): ManagedBridgeVersion | null {
    const seed = this.seedVersion();
    return this.listManaged().find((entry) => cmpVersion(entry.version, seed) > 0 && isValid(entry)) ?? null;
  }

  private _verifiedBefore(entry: ManagedBridgeVersion): boolean {
    const seen = this._seen.get(entry.dir);
    return seen?.stamp === stampOf(entry) ? seen.valid : this._verifyAndNote(entry);
  }

  private _verifyAndNote(entry: ManagedBridgeVersion): boolean {
    const stamp = stampOf(entry);
    const valid = this.verifyManaged(entry);
    this._seen.set(entry.dir, { stamp, valid });
    return valid;
  }

  private _inRoot(name: string): string | null {
    const root = this.managedRoot();
    return root && join(root, name);
  }
}

export const bridgeVersions = new BridgeVersions();

/** Returns a string that changes when the files of a version change. */
function stampOf({ dir, binary }: ManagedBridgeVersion): string {
  const files = [binary, join(dir, "manifest.sig.json")].map((path) => statSync(path, { throwIfNoEntry: false }));
  return files.map((stats) => stats && `${stats.size}:${stats.mtimeMs}:${stats.ctimeMs}`).join();
}

function remove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {
    // Ignore the error: a running program can't be deleted, so a later clean-up tries again.
  }
}

function folderIn(parent: () => string | undefined): string | null {
  try {
    const folder = parent();
    return folder ? join(folder, "bridge") : null;
  } catch {
    return null;
  }
}
