import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from "node:child_process";
import { noteGroup } from "./stale-bridges";

const TASKKILL_LIMIT_MS = 5_000;

/**
 * Starts the bridge so that every signal reaches all its processes. A program that is packed as one file runs as two
 * processes, and the second one carries out the trading orders. If only the first one ended, the second one could still
 * carry out orders after the bridge's end was reported.
 */
export function startBridge(
  command: string,
  args: string[],
  { env }: { env: NodeJS.ProcessEnv },
): ChildProcessWithoutNullStreams {
  const isWindows = process.platform === "win32";
  // `detached` gives the program its own process group on macOS and Linux, so that all its processes can be ended
  // together. On Windows, a detached program would have no console. The bridge needs a console, and hides the console's
  // window itself.
  const program = spawn(command, args, { env, detached: !isWindows });
  const { pid } = program;
  if (pid === undefined) return program;
  if (isWindows) {
    const killFirst = program.kill.bind(program);
    program.kill = (signal) => {
      // Skip a process that has ended, because another program may have got its id.
      if (program.exitCode === null && program.signalCode === null) endTree(pid);
      return killFirst(signal);
    };
  } else {
    noteGroup(pid);
    program.kill = (signal) => signalGroup(pid, signal);
    // After a crash, end the program's child processes, because a part of the bridge may still be running. After a
    // normal end, leave them alone, because one of them may be a MetaTrader that the user is using.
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

/**
 * Ends the process and all its child processes immediately, because Windows has no signal that asks a process to end.
 * Waits until they have ended, so that the bridge can't carry out any more trading orders afterwards.
 */
function endTree(pid: number): void {
  try {
    const options = { timeout: TASKKILL_LIMIT_MS, windowsHide: true, stdio: "ignore" } as const;
    execFileSync("taskkill", ["/F", "/T", "/PID", String(pid)], options);
  } catch {
    // Ignore the error: the process may have just ended by itself. If not, the caller's own signal ends the process,
    // but not its child processes.
  }
}
