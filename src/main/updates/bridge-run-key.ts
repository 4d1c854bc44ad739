import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { isVersionText } from "./version-text";

const RUN_KEY_PATH = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const RUN_KEY_NAME = "Brantel-Bridge";
/** The exit code of a query for what is not there. */
const NO_ENTRY = 1;

export interface RunKeyOptions {
  platform: NodeJS.Platform;
  /** Runs reg.exe and answers its output with one character per byte; fails with the exit code in `code`. */
  reg: (args: string[]) => Promise<string>;
}

/** The autostart entry that the standalone bridge made for itself on Windows. */
export class BridgeRunKey {
  private readonly _options: RunKeyOptions;

  constructor(options: Partial<RunKeyOptions> = {}) {
    this._options = { platform: process.platform, reg: runReg, ...options };
  }

  /** The managed version that the entry starts; null when there is none or it points anywhere else. Fails when nobody can tell. */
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
 * reg.exe writes in the console's code page, which differs from machine to machine. An umlaut in the user's name thus
 * can't be compared: whatever is not ASCII in the root matches anything there.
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
