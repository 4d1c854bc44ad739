import { execFile } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { app } from "electron";
import type { BridgeLog } from "../log/bridge-log";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";

const RUN_LIMIT_MS = 5_000;
/** The exit code of `taskkill` for a process that has already ended. */
const NOT_FOUND = 128;
const MAX_LIST_BYTES = 64 * 1024 * 1024;
/**
 * Lists the ids of all bridges whose parent process has ended. Windows reuses process ids, so a process that started
 * after the bridge isn't its parent. Without `$ErrorActionPreference`, a broken Windows service would look like an
 * empty list.
 */
const WINDOWS_LIST =
  "$ErrorActionPreference = 'Stop'; $all = Get-CimInstance Win32_Process; foreach ($one in $all) {" +
  " if ($one.Name -eq 'Brantel-Bridge.exe' -and $one.CommandLine -like '*--terminal-mode*' -and -not ($all | Where-Object" +
  " { $_.ProcessId -eq $one.ParentProcessId -and $_.CreationDate -le $one.CreationDate })) { $one.ProcessId } }";

export interface CleanUpOptions {
  platform: NodeJS.Platform;
  /** Runs a command and returns its standard output. Rejects if the command fails or takes too long. */
  run: (command: string, args: string[]) => Promise<string>;
  log: Pick<BridgeLog, "log" | "warn">;
}

/**
 * Ends what is left of earlier bridges, for example after a crash: bridges without their terminal, and child processes
 * of a bridge. They could still carry out orders, and would block the port on which MetaTrader 4 looks for the bridge.
 * Returns false if such a process may still be running.
 */
export async function killStaleBridgeProcesses(options: Partial<CleanUpOptions> = {}): Promise<boolean> {
  const { platform = process.platform, run = runHidden, log = logger } = options;
  const isWindows = platform === "win32";
  let ids: number[];
  try {
    ids = await (isWindows ? orphans(run) : leftGroup(run));
  } catch (failure) {
    const source = isWindows ? "PowerShell" : "ps";
    log.warn("bridge", `stale-reap: Prozessliste via ${source} nicht lesbar:`, messageOf(failure));
    return false;
  }
  let isAlone = true;
  for (const id of ids) {
    try {
      if (isWindows) await run("taskkill", ["/F", "/T", "/PID", String(id)]);
      else process.kill(-id, "SIGKILL");
      log.log("bridge", `stale-reap: verwaiste Terminal-Bridge PID=${id} beendet (vor Spawn)`);
    } catch (failure) {
      const { code } = failure as { code?: unknown };
      if (code === NOT_FOUND || code === "ESRCH") continue;
      log.warn("bridge", `stale-reap: verwaiste Terminal-Bridge PID=${id} nicht beendet:`, messageOf(failure));
      isAlone = false;
    }
  }
  return isAlone;
}

async function orphans(run: CleanUpOptions["run"]): Promise<number[]> {
  const list = await run("powershell.exe", ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", WINDOWS_LIST]);
  const ids = list.split("\n").map((line) => Number.parseInt(line.trim(), 10));
  return [...new Set(ids.filter((id) => id > 0))];
}

const noteFile = () => join(app.getPath("userData"), "bridge.pid");

/**
 * Writes the id of the bridge's process group to a file, so that the next start of the terminal can find and end a
 * bridge that was left behind. Needed only on macOS and Linux, because on Windows the process list shows such bridges.
 */
export function noteGroup(leader: number): void {
  try {
    writeFileSync(noteFile(), `${leader} ${noteFile()}`);
  } catch {
    // Ignore the error: the file is only needed if this terminal ends before its bridge.
  }
}

async function leftGroup(run: CleanUpOptions["run"]): Promise<number[]> {
  let leader: number;
  try {
    const note = readFileSync(noteFile(), "utf8");
    // If the data folder was copied, this file contains the process group of another terminal's bridge, which may still
    // be running. So don't end that group.
    if (!note.endsWith(` ${noteFile()}`)) return [];
    leader = Number.parseInt(note, 10);
    // Accept only ids above 1: `kill(-1)` reaches all processes of the user, and `kill(0)` reaches this program itself.
    if (!(leader > 1)) return [];
    process.kill(-leader, 0);
  } catch {
    return [];
  }
  // Check that the earlier bridge's process group still contains a bridge. Another program may have got the group's id,
  // or only a MetaTrader that the user is using may be left in the group.
  const list = await run("ps", ["-A", "-ww", "-o", "pgid=", "-o", "args="]);
  const isBridge = (line: string) => Number.parseInt(line, 10) === leader && line.includes("--terminal-mode");
  return list.split("\n").some(isBridge) ? [leader] : [];
}

async function runHidden(command: string, args: string[]): Promise<string> {
  const options = { timeout: RUN_LIMIT_MS, windowsHide: true, maxBuffer: MAX_LIST_BYTES };
  const run = promisify(execFile)(command, args, options);
  // End the command's input, because PowerShell would wait for more input.
  run.child.stdin?.end();
  return (await run).stdout;
}
