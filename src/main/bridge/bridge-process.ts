import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from "node:child_process";
import { noteGroup } from "./stale-bridges";

const TASKKILL_LIMIT_MS = 5_000;

/**
 * Starts a bridge that every signal reaches whole: a program packed as one file runs as two processes, and the second
 * one reads the orders. Left alone, it would carry them out after its end was reported.
 */
export function startBridge(
  command: string,
  args: string[],
  { env }: { env: NodeJS.ProcessEnv },
): ChildProcessWithoutNullStreams {
  const isWindows = process.platform === "win32";
  // Elsewhere it leads a process group of its own. On Windows it must have a console, whose window it hides itself.
  const program = spawn(command, args, { env, detached: !isWindows });
  const { pid } = program;
  if (pid === undefined) return program;
  if (isWindows) {
    const killFirst = program.kill.bind(program);
    program.kill = (signal) => {
      // A process that has ended leaves its number to others.
      if (program.exitCode === null && program.signalCode === null) endTree(pid);
      return killFirst(signal);
    };
  } else {
    noteGroup(pid);
    program.kill = (signal) => signalGroup(pid, signal);
    // One that ended in order has taken the second with it, and may have left a MetaTrader to its user.
    program.once("exit", (code) => code !== 0 && signalGroup(pid, "SIGKILL"));
  }
  return program;
}

function signalGroup(leader: number, signal?: NodeJS.Signals | number): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}

/** Windows knows no milder end. It must be over when this returns: nothing may be read meanwhile. */
function endTree(pid: number): void {
  try {
    const options = { timeout: TASKKILL_LIMIT_MS, windowsHide: true, stdio: "ignore" } as const;
    execFileSync("taskkill", ["/F", "/T", "/PID", String(pid)], options);
  } catch {
    // It has just ended by itself, or the caller's own signal ends at least the first.
  }
}
