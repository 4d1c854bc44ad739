import { Terminal } from "../e2e/terminal";
import { withBareWindow } from "./bare-window";
import type { Row } from "./row";

const ROUNDS = 3;

export const row: Row = {
  name: "Start to usable window",
  unit: "ms",
  against: "an empty window",
  async measure() {
    const terminal = await Terminal.prepare();
    try {
      // Don't measure the first start, because only this start creates the browser's profile.
      await terminal.start();
      const value = await best(async () => {
        await terminal.quit();
        const begin = performance.now();
        terminal.open();
        await terminal.shell.untilShown("main");
        return performance.now() - begin;
      });
      const baseline = await best(async () => {
        const begin = performance.now();
        return withBareWindow(() => performance.now() - begin);
      });
      return { value, baseline };
    } finally {
      await terminal.close();
    }
  },
};

/** Returns the shortest of several times, because other programs can only add time. */
async function best(measure: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await measure());
  return Math.min(...times);
}
