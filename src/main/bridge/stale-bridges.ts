import { execFile } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { app } from "electron";
import type { BridgeLog } from "../log/bridge-log";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";

const RUN_LIMIT_MS = 5_000;
/** The exit code of `taskkill` for a process that has ended by itself. */
const NOT_FOUND = 128;
const MAX_LIST_BYTES = 64 * 1024 * 1024;
/**
 * Names are compared without regard to case. Windows soon gives a process number to another program: whatever started
 * after the bridge is not its parent. And without the first setting a broken service would read as an empty list.
 */
const WINDOWS_LIST =
  "$ErrorActionPreference = 'Stop'; $all = Get-CimInstance Win32_Process; foreach ($one in $all) {" +
  " if ($one.Name -eq 'Brantel-Bridge.exe' -and $one.CommandLine -like '*--terminal-mode*' -and -not ($all | Where-Object" +
  " { $_.ProcessId -eq $one.ParentProcessId -and $_.CreationDate -le $one.CreationDate })) { $one.ProcessId } }";

export interface CleanUpOptions {
  platform: NodeJS.Platform;
  /** Answers the standard output; fails when the command does, or takes too long. */
  run: (command: string, args: string[]) => Promise<string>;
  log: Pick<BridgeLog, "log" | "warn">;
}

/**
 * Ends the bridges whose terminal, or whose own first process, is gone. One of them would keep the local port on which
 * MetaTrader 4 looks for the bridge, and carry out what it has still to read. All others have a terminal. False when one
 * may be left.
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

/** Elsewhere an orphan can't be told from a terminal's own by its parent. So each terminal notes its bridge's group. */
export function noteGroup(leader: number): void {
  try {
    writeFileSync(noteFile(), `${leader} ${noteFile()}`);
  } catch {
    // It is needed only when this terminal ends before its bridge.
  }
}

async function leftGroup(run: CleanUpOptions["run"]): Promise<number[]> {
  let leader: number;
  try {
    const note = readFileSync(noteFile(), "utf8");
    // In a copied folder it names the bridge of a terminal that may be at work in the other one.
    if (!note.endsWith(` ${noteFile()}`)) return [];
    leader = Number.parseInt(note, 10);
    // Smaller ones, and none at all, would mean every process there is.
    if (!(leader > 1)) return [];
    process.kill(-leader, 0);
  } catch {
    return [];
  }
  // The number may be another program's by now, or the bridge have left a MetaTrader to its user.
  const list = await run("ps", ["-A", "-ww", "-o", "pgid=", "-o", "args="]);
  const isBridge = (line: string) => Number.parseInt(line, 10) === leader && line.includes("--terminal-mode");
  return list.split("\n").some(isBridge) ? [leader] : [];
}

async function runHidden(command: string, args: string[]): Promise<string> {
  const options = { timeout: RUN_LIMIT_MS, windowsHide: true, maxBuffer: MAX_LIST_BYTES };
  const run = promisify(execFile)(command, args, options);
  // PowerShell reads on until its input ends.
  run.child.stdin?.end();
  return (await run).stdout;
}
