/** Matches a bridge version: one to four numbers, separated by dots. The folder of a version has the same name. */
const VERSION_RE = /^\d+(?:\.\d+){0,3}$/;

export const isVersionText = (value: unknown): value is string => typeof value === "string" && VERSION_RE.test(value);

/** Stands for an unknown version. It is lower than every other version. */
export const NO_VERSION = "0.0.0";

/** Compares two versions by their numbers. Missing numbers count as 0, so 1.2 equals 1.2.0. */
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

/** Returns the name of the bridge package for this computer. Windows on ARM uses the x64 package, too. */
export function platformKey(platform: string = process.platform, arch: string = process.arch): PlatformKey {
  if (platform === "win32") return "win-x64";
  if (platform === "darwin") return arch === "arm64" ? "mac-arm64" : "mac-x64";
  return "linux-x64";
}
