import { spawn } from "node:child_process";

const ONCE_ENDED = 'while kill -0 "$0" 2>/dev/null; do sleep 0.1; done; exec "$@"';

/**
 * Starts an AppImage after a process has ended. Electron's own restart doesn't work for an AppImage, because its helper
 * program is inside the image, which the system closes at the end of the process.
 */
export function startOnceEnded(image: string, args: readonly string[], pid = process.pid): void {
  spawn("/bin/sh", ["-c", ONCE_ENDED, String(pid), image, ...args], { detached: true, stdio: "ignore" }).unref();
}
