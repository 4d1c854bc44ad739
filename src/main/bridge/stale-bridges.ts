import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { BridgeLog } from "../log/bridge-log";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";

const RUN_LIMIT_MS = 5_000;
/** Names are compared without regard to case. */
const LIST_COMMAND =
  "$all = Get-CimInstance Win32_Process; $all | Where-Object { $_.Name -eq 'Brantel-Bridge.exe'" +
  " -and $_.CommandLine -like '*--terminal-mode*' -and $_.ParentProcessId -notin $all.ProcessId }" +
  " | ForEach-Object { $_.ProcessId }";

export interface CleanUpOptions {
  platform: NodeJS.Platform;
  /** Answers the standard output; fails when the command does, or takes too long. */
  run: (command: string, args: string[]) => Promise<string>;
  log: Pick<BridgeLog, "log" | "warn">;
}

/**
 * Ends the bridges on Windows whose terminal, or whose own first process, is gone. One of them would keep the local port
 * on which MetaTrader 4 looks for the bridge, and carry out what it has still to read. All others have a terminal. False when one may be left.
 */
export async function killStaleBridgeProcesses(options: Partial<CleanUpOptions> = {}): Promise<boolean> {
  const { platform = process.platform, run = runHidden, log = logger } = options;
  if (platform !== "win32") return true;
  let list: string;
  try {
    list = await run("powershell.exe", ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command", LIST_COMMAND]);
  } catch (failure) {
    log.warn("bridge", "stale-reap: Prozessliste via PowerShell nicht lesbar:", messageOf(failure));
    return false;
  }
  const ids = list.split("\n").map((line) => Number.parseInt(line.trim(), 10));
  for (const id of new Set(ids.filter((id) => id > 0))) {
    try {
      await run("taskkill", ["/F", "/T", "/PID", String(id)]);
      log.log("bridge", `stale-reap: verwaiste Terminal-Bridge PID=${id} beendet (vor Spawn)`);
    } catch {
      // It has ended by itself.
    }
  }
  return true;
}

async function runHidden(command: string, args: string[]): Promise<string> {
  const run = promisify(execFile)(command, args, { timeout: RUN_LIMIT_MS, windowsHide: true });
  // PowerShell reads on until its input ends.
  run.child.stdin?.end();
  return (await run).stdout;
}
