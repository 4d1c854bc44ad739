import { spawn } from "node:child_process";

/**
 * Starts the bridge as two processes, like the delivered program, which is packed into one file. The first process
 * unpacks the program, starts the same file again and waits. The second process has the input and output and does the
 * work. On Windows, the second can keep running when the first is killed.
 */
const SECOND = "KESTROVA_BRIDGE_SECOND";

if (process.env[SECOND]) void import("./program");
else startSecond();

function startSecond(): void {
  const second = spawn(process.execPath, process.argv.slice(1), {
    env: { ...process.env, [SECOND]: "1" },
    stdio: "inherit",
    // On Windows, Node would otherwise kill this child process together with the first process.
    detached: process.platform === "win32",
  });
  const passOn = (signal: NodeJS.Signals) => void second.kill(signal);
  if (process.platform !== "win32") process.on("SIGTERM", passOn);
  second.on("exit", (code, signal) => {
    process.off("SIGTERM", passOn);
    if (signal) process.kill(process.pid, signal);
    else process.exit(code ?? 1);
  });
}
