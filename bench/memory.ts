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
    // One after the other: two browsers at once would share the memory of their code, and each seem smaller.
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

/** A process with all that it started: host, bridge and browser. */
function megabytesOf(root: number): number {
  const lines = execFileSync("ps", ["-A", "-o", "pid=,ppid=,rss="], { encoding: "utf8" }).trim().split("\n");
  const processes = lines.map((line) => line.trim().split(/\s+/).map(Number) as [number, number, number]);
  const family = new Set([root]);
  // Children follow their parents in the list, but for ids that were used again.
  for (let size = 0; size !== family.size; ) {
    size = family.size;
    for (const [pid, parent] of processes) if (family.has(parent)) family.add(pid);
  }
  const kilobytes = processes.filter(([pid]) => family.has(pid)).map(([pid, , resident]) => shareOf(pid) ?? resident);
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024;
}

/** Linux tells a process's share of the memory that it has in common with others. */
function shareOf(pid: number): number | undefined {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"))?.[1]);
  } catch {
    return undefined;
  }
}
