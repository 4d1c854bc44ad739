import { existsSync } from "node:fs";
import { join } from "node:path";
import { IS_PACKAGED } from "../config";
import type { BridgeLog } from "../log/bridge-log";
import { type BridgeVersions, bridgeVersions } from "../updates/bridge-versions";
import { cmpVersion, NO_VERSION } from "../updates/version-text";

export interface SpawnChoice {
  /** Null if no bridge program was found. */
  command: string | null;
  args: string[];
  env: Record<string, string>;
  version: string | null;
}

/** Where to look for a bridge program. */
export interface ProgramPlaces {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  resourcesPath: string | undefined;
  appFolder: string;
  versions: Pick<BridgeVersions, "resolveManagedBinary" | "seedVersion">;
}

/** Set by the build. True in development builds, which talk to simulated servers on this computer. */
declare const __LOCAL_WORLD__: boolean;

const IS_LOCAL = __LOCAL_WORLD__ && !IS_PACKAGED;
const TERMINAL_MODE = "--terminal-mode";

/**
 * Chooses the bridge program: the one that the variable BRANTEL_BRIDGE_PATH names, else the newest verified download,
 * the shipped program, or its source code.
 */
export function resolveSpawn(places: Partial<ProgramPlaces> = {}): SpawnChoice {
  const {
    platform = process.platform,
    env = process.env,
    resourcesPath = process.resourcesPath,
    // In the build, the main process's file lies two levels below the application folder.
    appFolder = join(import.meta.dirname, "..", ".."),
    versions = bridgeVersions,
  } = places;
  const windows = platform === "win32";
  const node = IS_LOCAL ? env.KESTROVA_LOCAL_NODE : undefined;
  const program = (path: string, version: string | null = null): SpawnChoice => {
    // The bridges of local tests are scripts, and Windows can't start a script by its path.
    const [command, ...args] = node ? [node, path] : [path];
    return { command, args: [...args, TERMINAL_MODE], env: {}, version };
  };

  const override = env.BRANTEL_BRIDGE_PATH;
  if (override && existsSync(override)) return program(override);

  const managed = attempt(() => versions.resolveManagedBinary());
  if (managed && existsSync(managed.path)) return program(managed.path, managed.version);

  if (resourcesPath) {
    const names = windows ? IMAGE_NAMES : ["Brantel-Bridge", "brantel-bridge"];
    const seed = names.map((name) => join(resourcesPath, "bridge", name)).find((path) => existsSync(path));
    const version = seed && attempt(() => versions.seedVersion());
    if (seed) return program(seed, version && version !== NO_VERSION ? version : null);
  }

  const source = join(appFolder, "..", "bridge-client");
  if (existsSync(join(source, "brantel_bridge", "__main__.py"))) {
    return {
      command: env.BRANTEL_PYTHON || (windows ? "python.exe" : "python3"),
      args: ["-m", "brantel_bridge", TERMINAL_MODE],
      env: { PYTHONPATH: env.PYTHONPATH ? `${source}${windows ? ";" : ":"}${env.PYTHONPATH}` : source },
      version: null,
    };
  }
  return { command: null, args: [], env: {}, version: null };
}

/** Logs which version runs. Logs an error if this version is older than one that ran before. */
export function logSpawnChoice(
  command: string,
  log: Pick<BridgeLog, "log" | "error">,
  versions: Pick<BridgeVersions, "getActiveVersion" | "seedVersion" | "readHighwater"> = bridgeVersions,
): void {
  const known = (version: string) => (version === NO_VERSION ? "?" : version);
  try {
    const active = known(versions.getActiveVersion());
    const highwater = versions.readHighwater();
    const seed = known(versions.seedVersion());
    log.log("bridge", `spawn-choice: version=${active} seed=${seed} highwater=${highwater} cmd=${command}`);
    if (highwater === NO_VERSION || active === "?" || cmpVersion(active, highwater) >= 0) return;
    const downgrade = `gestartete Bridge v${active} ist AELTER als die letzte funktionierende v${highwater}`;
    log.error("bridge", `DOWNGRADE: ${downgrade}`);
  } catch {
    // Ignore the error: the log lines only explain which bridge program was chosen.
  }
}

const IMAGE_NAMES = ["Brantel-Bridge.exe", "brantel-bridge.exe"];

/** Returns null if `run` throws, so that an error doesn't end the search for a bridge program. */
function attempt<T>(run: () => T): T | null {
  try {
    return run();
  } catch {
    return null;
  }
}
