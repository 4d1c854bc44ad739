import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { Terminal } from "../e2e/terminal";
import { withBareWindow } from "./bare-window";
import type { Row } from "./row";

const SETTLE_MS = 5_000;

export const row: Row = {
  name: "Memory after start",
  unit: "MB",
  against: "an empty window",
  async measure() {
    // Measure one program after the other. Two browsers at the same time would share memory, so both would seem
    // smaller.
    const baseline = await withBareWindow(megabytesOf);
    const terminal = await Terminal.prepare();
    try {
      await terminal.start();
      await terminal.usable();
      await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
      return { value: megabytesOf(terminal.pid), baseline };
    } finally {
      await terminal.close();
    }
  },
};

/** Returns the memory of a process and of all processes that it has started, in MB. */
function megabytesOf(root: number): number {
  const lines = execFileSync("ps", ["-A", "-o", "pid=,ppid=,rss="], { encoding: "utf8" }).trim().split("\n");
  const processes = lines.map((line) => line.trim().split(/\s+/).map(Number) as [number, number, number]);
  const family = new Set([root]);
  // Repeat until no more processes are found, because a child can be listed before its parent if ids were reused.
  for (let size = 0; size !== family.size; ) {
    size = family.size;
    for (const [pid, parent] of processes) if (family.has(parent)) family.add(pid);
  }
  const kilobytes = processes.filter(([pid]) => family.has(pid)).map(([pid, , resident]) => shareOf(pid) ?? resident);
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024;
}

/**
 * Returns the memory of a process in kB, with only its share of the memory that several processes use. Works only on
 * Linux.
 */
function shareOf(pid: number): number | undefined {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"))?.[1]);
  } catch {
    return undefined;
  }
}
