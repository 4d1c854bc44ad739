/** Versions of the bridge: one to four runs of digits. Also the names of their folders. */
const VERSION_RE = /^\d+(?:\.\d+){0,3}$/;

export const isVersionText = (value: unknown): value is string => typeof value === "string" && VERSION_RE.test(value);

/** Stands for a version that nobody knows; older than every other. */
export const NO_VERSION = "0.0.0";

/** Numeric order; parts that are missing count 0, so 1.2 equals 1.2.0. */
export function cmpVersion(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((text) => text.split(".").map((part) => Number.parseInt(part, 10) || 0)) as [
    number[],
    number[],
  ];
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  return 0;
}

export type PlatformKey = "win-x64" | "mac-arm64" | "mac-x64" | "linux-x64";

/** Which package of a bridge release runs here. Windows on arm64 runs the x64 one. */
export function platformKey(platform: string = process.platform, arch: string = process.arch): PlatformKey {
  if (platform === "win32") return "win-x64";
  if (platform === "darwin") return arch === "arm64" ? "mac-arm64" : "mac-x64";
  return "linux-x64";
}
