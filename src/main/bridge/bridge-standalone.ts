import { type SpawnOptions, spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { win32 } from "node:path";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import { type BridgeVersions, bridgeVersions } from "../updates/bridge-versions";

export interface StandaloneOptions {
  versions: Pick<BridgeVersions, "resolveManagedBinary" | "seedBinary" | "copySeed">;
  /** An installer ends every program in the terminal's folder and replaces it. */
  installerFollows: boolean;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  spawn: (command: string, args: string[], options: SpawnOptions) => Pick<ReturnType<typeof spawn>, "on" | "unref">;
  exists: (path: string) => boolean;
  hasConnections: (configPath: string) => boolean;
  log: (line: string) => void;
}

const PROGRAM = "BRANTEL_STANDALONE_BRIDGE";

/** Hands MetaTrader back to the bridge that runs on its own while the terminal is closed. It exists on Windows only. */
export function spawnStandaloneDetached(options: Partial<StandaloneOptions> = {}): boolean {
  const { platform = process.platform, env = process.env, versions = bridgeVersions } = options;
  const { exists = existsSync, hasConnections = standaloneHatVerbindungen } = options;
  const { log = (line: string) => logger.log("bridge-updater", line) } = options;
  // A second terminal beside the normal one leaves MetaTrader to that one.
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
    // Without a console of its own the bridge's MetaTrader 5 start blocks for ever; conhost gives one that it can hide.
    const conhost = win32.join(env.SystemRoot ?? "C:\\Windows", "System32", "conhost.exe");
    const viaConhost = exists(conhost);
    // The shell would take a part of the path for a variable (C:\50%PATH%), but what a variable holds it leaves alone.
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

/** An unreadable configuration counts as one with connections, so that nobody loses prices. */
export function standaloneHatVerbindungen(configPath: string): boolean {
  if (!existsSync(configPath)) return false;
  try {
    const config: { connections?: unknown } | null = JSON.parse(readFileSync(configPath, "utf8"));
    return Array.isArray(config?.connections) && config.connections.length > 0;
  } catch {
    return true;
  }
}
