import type { Terminal } from "../e2e/terminal";
import { besideBareRelay } from "./bare-relay";
import type { Row } from "./row";

const TICKS_PER_SECOND = 2_000;
/** The time until the program has started completely and its caches are filled. */
const WARM_UP_MS = 8_000;
const MEASURE_MS = 5_000;

interface Figures {
  median: number;
  p99: number;
  /** The main process's share of one processor core, in percent. */
  cpuPercent: number;
}

let measured: Promise<{ value: Figures; baseline: Figures }> | undefined;

function rowOf(name: string, unit: Row["unit"], figure: keyof Figures): Row {
  return {
    name,
    unit,
    against: "a bare relay of the bridge's lines",
    async measure() {
      const env = { KESTROVA_BRIDGE_TICKS_PER_SECOND: String(TICKS_PER_SECOND) };
      measured ??= besideBareRelay({ env }, followTicks);
      const { value, baseline } = await measured;
      return { value: value[figure], baseline: baseline[figure] };
    },
  };
}

export const row = [
  rowOf("Tick from bridge to page at 2,000/s, median", "ms", "median"),
  rowOf("Tick from bridge to page at 2,000/s, 99th percentile", "ms", "p99"),
  rowOf("Host's processor share at 2,000 ticks/s", "%", "cpuPercent"),
];

/**
 * Measures the time from the bridge to the page. The bridge adds the current time to each tick when it sends the tick.
 */
async function followTicks({ page, shell }: Terminal): Promise<Figures> {
  await page.waitForTimeout(WARM_UP_MS);
  const before = await shell.cpuTime();
  const delays = await page.evaluate(async (measureMs) => {
    const found: number[] = [];
    window.terminal?.bridge.onTick(({ connection_id, time }) => {
      if (connection_id === "bench") found.push(performance.timeOrigin + performance.now() - Number(time));
    });
    await new Promise((resolve) => setTimeout(resolve, measureMs));
    return found.sort((a, b) => a - b);
  }, MEASURE_MS);
  const cpuPercent = (((await shell.cpuTime()) - before) / MEASURE_MS) * 100;
  if (delays.length < (TICKS_PER_SECOND * MEASURE_MS) / 1_000 / 2) throw new Error(`only ${delays.length} ticks came`);
  const at = (share: number) => delays[Math.floor(delays.length * share)] ?? Number.NaN;
  return { median: at(0.5), p99: at(0.99), cpuPercent };
}
