import { spawn } from "node:child_process";

const ONCE_ENDED = 'while kill -0 "$0" 2>/dev/null; do sleep 0.1; done; exec "$@"';

/** Starts an AppImage once a process has ended. The shell's own relauncher lies in the image, which goes with that process. */
export function startOnceEnded(image: string, args: readonly string[], pid = process.pid): void {
  spawn("/bin/sh", ["-c", ONCE_ENDED, String(pid), image, ...args], { detached: true, stdio: "ignore" }).unref();
}
