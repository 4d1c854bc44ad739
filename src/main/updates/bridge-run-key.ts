import { execFileSync } from "node:child_process";
import { isVersionText } from "./version-text";

const RUN_KEY_PATH = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const RUN_KEY_NAME = "Brantel-Bridge";

export interface RunKeyOptions {
  platform: NodeJS.Platform;
  /** Runs reg.exe and answers its output with one character per byte; throws when the run fails. */
  reg: (args: string[]) => string;
}

/** The autostart entry that the standalone bridge made for itself on Windows. */
export class BridgeRunKey {
  private readonly _options: RunKeyOptions;

  constructor(options: Partial<RunKeyOptions> = {}) {
    this._options = { platform: process.platform, reg: runReg, ...options };
  }

  /** The managed version that the entry starts; null when it points anywhere else. */
  version(managedRoot: string): string | null {
    if (this._options.platform !== "win32") return null;
    try {
      const output = this._options.reg(["query", RUN_KEY_PATH, "/v", RUN_KEY_NAME]);
      const command = /REG_SZ\s+(.*)/.exec(output)?.[1]?.trim().replace(/^"|"$/g, "") ?? "";
      return versionBelow(managedRoot, command);
    } catch {
      return null;
    }
  }

  pointTo(binary: string): void {
    if (this._options.platform !== "win32") return;
    this._options.reg(["add", RUN_KEY_PATH, "/v", RUN_KEY_NAME, "/t", "REG_SZ", "/d", `"${binary}"`, "/f"]);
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

function runReg(args: string[]): string {
  return execFileSync("reg.exe", args, { windowsHide: true, timeout: 5_000, encoding: "latin1" });
}
