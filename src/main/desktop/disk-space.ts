import { statfs } from "node:fs/promises";
import { app } from "electron";

/** With less than this left, what the page stores may never reach the disk, though its storage takes it. */
const LEAST_BYTES = 20 * 1024 * 1024;

export async function isDiskFull(): Promise<boolean> {
  const { bavail, bsize } = await statfs(app.getPath("userData"));
  return bavail * bsize < LEAST_BYTES;
}
