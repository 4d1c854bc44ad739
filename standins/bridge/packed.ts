import { spawn } from "node:child_process";

/**
 * The bridge as it is delivered: a program packed as one file runs as two processes. The first one unpacks, starts the
 * same file again and waits; the second one has the streams and does the work. On Windows the first can be ended alone.
 */
const SECOND = "KESTROVA_BRIDGE_SECOND";

if (process.env[SECOND]) void import("./program");
else startSecond();

function startSecond(): void {
  const second = spawn(process.execPath, process.argv.slice(1), {
    env: { ...process.env, [SECOND]: "1" },
    stdio: "inherit",
    // Else Node's own children end with it on Windows.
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
