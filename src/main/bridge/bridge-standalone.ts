import { type SpawnOptions, spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { win32 } from "node:path";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import { type BridgeVersions, bridgeVersions } from "../updates/bridge-versions";

export interface StandaloneOptions {
  versions: Pick<BridgeVersions, "resolveManagedBinary" | "seedBinary" | "copySeed">;
  /**
   * True if an installer runs after this program has ended. The installer ends every program in this program's folder,
   * so the standalone bridge must then run from another folder.
   */
  installerFollows: boolean;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  spawn: (command: string, args: string[], options: SpawnOptions) => Pick<ReturnType<typeof spawn>, "on" | "unref">;
  exists: (path: string) => boolean;
  hasConnections: (configPath: string) => boolean;
  log: (line: string) => void;
}

const PROGRAM = "BRANTEL_STANDALONE_BRIDGE";

/**
 * Starts the standalone bridge, which keeps MetaTrader connected while this program is closed. This bridge exists only
 * on Windows.
 */
export function spawnStandaloneDetached(options: Partial<StandaloneOptions> = {}): boolean {
  const { platform = process.platform, env = process.env, versions = bridgeVersions } = options;
  const { exists = existsSync, hasConnections = standaloneHatVerbindungen } = options;
  const { log = (line: string) => logger.log("bridge-updater", line) } = options;
  // Don't start the standalone bridge from a second copy of this program, which has its own data folder, because
  // MetaTrader belongs to the first copy.
  if (platform !== "win32" || env.BRANTEL_USERDATA) return false;
  try {
    if (!hasConnections(win32.join(env.APPDATA ?? "", "Brantel-Bridge", "config.json"))) {
      log("standalone-start beim Quit uebersprungen: keine MetaTrader-Verbindung eingerichtet");
      return false;
    }
    const seed = () => (options.installerFollows && versions.copySeed()) || versions.seedBinary();
    const program = versions.resolveManagedBinary()?.path ?? seed();
    if (!program) {
      log("standalone-start beim Quit: kein Binary aufloesbar");
      return false;
    }
    // Without its own console, the bridge would hang when it starts MetaTrader 5. `conhost` provides a console that the
    // bridge can hide.
    const conhost = win32.join(env.SystemRoot ?? "C:\\Windows", "System32", "conhost.exe");
    const viaConhost = exists(conhost);
    // Pass the path in a variable. If the path were a part of the command, the shell could replace a part of it, as in
    // C:\50%PATH%.
    const start = ["start", '""', ...(viaConhost ? [`"${conhost}"`] : []), `"%${PROGRAM}%"`].join(" ");
    const child = (options.spawn ?? spawn)(env.ComSpec ?? "cmd.exe", ["/d", "/s", "/c", `"${start}"`], {
      env: { ...env, [PROGRAM]: program },
      detached: true,
      windowsHide: true,
      stdio: "ignore",
      windowsVerbatimArguments: true,
    });
    child.on("error", (failure) => log(`standalone-start beim Quit FEHLGESCHLAGEN (async): ${messageOf(failure)}`));
    child.unref();
    log(`standalone-start beim Quit via cmd/start${viaConhost ? " + conhost" : ""}: ${program}`);
    return true;
  } catch (failure) {
    log(`standalone-start beim Quit fehlgeschlagen: ${messageOf(failure)}`);
    return false;
  }
}

/**
 * Returns true if the bridge's configuration file contains MetaTrader accounts. Also returns true if the file can't be
 * read: a needless start does no harm, but without the standalone bridge, prices could be missing.
 */
export function standaloneHatVerbindungen(configPath: string): boolean {
  if (!existsSync(configPath)) return false;
  try {
    const config: { connections?: unknown } | null = JSON.parse(readFileSync(configPath, "utf8"));
    return Array.isArray(config?.connections) && config.connections.length > 0;
  } catch {
    return true;
  }
}
