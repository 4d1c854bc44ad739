import { sep } from "node:path";

/**
 * For tests: files that another program has open, and how many more times each file blocks an operation. As on Windows,
 * these files can't be renamed or deleted, and neither can the folders that contain them.
 */
export const held = new Map<string, number>();

/** Returns a replacement for `node:fs` in which the files in `held` can't be renamed or deleted. */
export function refuseHeld(fs: typeof import("node:fs")): typeof import("node:fs") {
  const check = (path: unknown) => {
    for (const [file, times] of held) {
      if (times === 0 || !`${file}${sep}`.startsWith(`${path}${sep}`)) continue;
      held.set(file, times - 1);
      throw Object.assign(new Error(`EPERM: operation not permitted, '${path}'`), { code: "EPERM" });
    }
  };
  return {
    ...fs,
    renameSync(from, to) {
      check(from);
      check(to);
      fs.renameSync(from, to);
    },
    rmSync(path, options) {
      check(path);
      fs.rmSync(path, options);
    },
  };
}
