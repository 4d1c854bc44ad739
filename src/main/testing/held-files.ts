import { sep } from "node:path";

/**
 * For tests: files that another program has open, each with how often that is still in the way. As on Windows, nobody
 * may rename or delete them, nor the folders that they lie in.
 */
export const held = new Map<string, number>();

/** Put this in the place of `node:fs`. */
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
