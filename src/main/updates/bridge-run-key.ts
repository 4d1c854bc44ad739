import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { isVersionText } from "./version-text";

const RUN_KEY_PATH = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const RUN_KEY_NAME = "Brantel-Bridge";
/** The exit code of reg.exe for an entry that doesn't exist. */
const NO_ENTRY = 1;

export interface RunKeyOptions {
  platform: NodeJS.Platform;
  /** Runs reg.exe and returns its output, with one character per byte. Rejects with the exit code in `code`. */
  reg: (args: string[]) => Promise<string>;
}

/**
 * The entry in the Windows registry that starts the standalone bridge at the login. This bridge works without the
 * terminal, and creates the entry itself.
 */
export class BridgeRunKey {
  private readonly _options: RunKeyOptions;

  constructor(options: Partial<RunKeyOptions> = {}) {
    this._options = { platform: process.platform, reg: runReg, ...options };
  }

  /**
   * Returns the downloaded bridge version that Windows starts at the login. Returns null if the registry has no entry
   * for the bridge, or if the entry starts another program. Rejects if the entry can't be read.
   */
  async version(managedRoot: string): Promise<string | null> {
    if (this._options.platform !== "win32") return null;
    let output: string;
    try {
      output = await this._options.reg(["query", RUN_KEY_PATH, "/v", RUN_KEY_NAME]);
    } catch (failure) {
      if ((failure as { code?: unknown }).code === NO_ENTRY) return null;
      throw failure;
    }
    const command = /REG_SZ\s+(.*)/.exec(output)?.[1]?.trim().replace(/^"|"$/g, "") ?? "";
    return versionBelow(managedRoot, command);
  }

  async pointTo(binary: string): Promise<void> {
    if (this._options.platform !== "win32") return;
    await this._options.reg(["add", RUN_KEY_PATH, "/v", RUN_KEY_NAME, "/t", "REG_SZ", "/d", `"${binary}"`, "/f"]);
  }
}

/**
 * Returns the bridge version that is started by `command`, a command from the Windows registry. Returns null if the
 * command starts a program outside the folder `root`. Characters of `root` outside ASCII match any text, because
 * reg.exe, which reads the registry, encodes them differently on each computer.
 */
function versionBelow(root: string, command: string): string | null {
  const pattern = root
    .replace(/[\\/]+$/, "")
    .split(/[\\/]+/)
    .map((folder) => folder.replace(/[.*+?^${}()|[\]]/g, "\\$&").replace(/[^\x20-\x7e]+/g, ".+?"))
    .join("[\\\\/]+");
  const version = new RegExp(`^${pattern}[\\\\/]+([^\\\\/]+)[\\\\/]`, "i").exec(command)?.[1];
  return isVersionText(version) ? version : null;
}

async function runReg(args: string[]): Promise<string> {
  const options = { windowsHide: true, timeout: 5_000, encoding: "latin1" } as const;
  return (await promisify(execFile)("reg.exe", args, options)).stdout;
}
