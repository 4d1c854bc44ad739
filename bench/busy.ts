import type { Page } from "playwright-core";
import { BUSY_USER } from "../e2e/busy-world";
import { type LaunchOptions, NOON, Terminal } from "../e2e/terminal";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import type { Row } from "./row";

const CLICKS = ["EURUSD", "GBPUSD", "USDJPY", "US30", "XAUUSD", "EURUSD", "GBPUSD"];
const REST_S = 5;
const WORK = ["ScriptDuration", "RecalcStyleDuration", "LayoutDuration"];

interface Figures {
  start: number;
  click: number;
  /**
   * The time for scripts, styles and layout per second while the user does nothing. Painting isn't included, because
   * usually a graphics card does it.
   */
  rest: number;
  /** The page's longest task while the user does nothing, including painting. */
  longest: number;
}

let measured: Promise<{ value: Figures; baseline: Figures }> | undefined;

const rowOf = (name: string, figure: keyof Figures): Row => ({
  name,
  unit: "ms",
  against: "one account without a past",
  async measure() {
    measured ??= compare();
    const { value, baseline } = await measured;
    return { value: value[figure], baseline: baseline[figure] };
  },
});

export const row = [
  rowOf("A busy year: start to the first chart", "start"),
  rowOf("A busy year: a click to another symbol's chart", "click"),
  rowOf("A busy year: scripts, styles and layout per second at rest", "rest"),
  rowOf("A busy year: the longest task at rest", "longest"),
];

async function compare() {
  const symbols = [...new Set(CLICKS)];
  const storage = { ...KNOWS_TERMINAL, "brantel-favorites-v1": { state: { symbols }, version: 0 } };
  return { value: await measure(BUSY_USER), baseline: await measure({ now: NOON, storage }) };
}

async function measure(options: LaunchOptions): Promise<Figures> {
  const terminal = await Terminal.prepare(options);
  try {
    // Don't measure the first start, because only this start creates the browser's profile.
    await terminal.start();
    await terminal.page.locator("main").waitFor();
    await candles(terminal.page, "XAUUSD");
    const starts: number[] = [];
    for (let round = 0; round < 3; round++) {
      await terminal.quit();
      const begin = performance.now();
      await terminal.start();
      await candles(terminal.page, "XAUUSD");
      starts.push(performance.now() - begin);
    }
    const { page } = terminal;
    await page.waitForTimeout(10_000);
    const clicks: number[] = [];
    for (const symbol of CLICKS) {
      const row = page.getByRole("grid", { name: "Watchlist" }).getByRole("row", { name: new RegExp(`^${symbol}`) });
      await row.hover();
      await page.waitForTimeout(500);
      const begin = performance.now();
      await row.click();
      await candles(page, symbol);
      clicks.push(performance.now() - begin);
    }
    clicks.sort((a, b) => a - b);
    await page.waitForTimeout(5_000);
    const cdp = await page.context().newCDPSession(page);
    await cdp.send("Performance.enable");
    const work = async () => {
      const { metrics } = await cdp.send("Performance.getMetrics");
      return metrics.reduce((sum, { name, value }) => (WORK.includes(name) ? sum + value : sum), 0);
    };
    const before = await work();
    await page.waitForTimeout(REST_S * 1_000);
    const rest = ((await work()) - before) * (1_000 / REST_S);
    const longest = await longestTask(page);
    return { start: Math.min(...starts), click: clicks[clicks.length >> 1] ?? 0, rest, longest };
  } finally {
    await terminal.close();
  }
}

interface TraceEvent {
  name: string;
  tid: number;
  pid: number;
  /** The duration in µs. */
  dur?: number;
}

async function longestTask(page: Page): Promise<number> {
  const browser = page.context().browser();
  const categories = ["devtools.timeline", "disabled-by-default-devtools.timeline"];
  await browser?.startTracing(page, { categories });
  await page.waitForTimeout(REST_S * 1_000);
  const { traceEvents } = JSON.parse(String(await browser?.stopTracing())) as { traceEvents: TraceEvent[] };
  // The page's scripts run on its main thread, so use a script to find this thread.
  const script = traceEvents.find(({ name }) => name === "FunctionCall");
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => /RunTask$/.test(name) && pid === script?.pid && tid === script.tid,
  );
  return Math.max(...tasks.map(({ dur = 0 }) => dur)) / 1_000;
}

const candles = (page: Page, symbol: string) =>
  page.waitForFunction(
    (name) => {
      const canvas = document.querySelector(`[data-tagebuch-symbol="${name}"] canvas`);
      if (!(canvas instanceof HTMLCanvasElement)) return false;
      const data = canvas.getContext("2d")?.getImageData(0, 0, canvas.width, canvas.height).data ?? [];
      let coloured = 0;
      for (let at = 0; at < data.length; at += 4) {
        const [red = 0, green = 0, blue = 0] = [data[at], data[at + 1], data[at + 2]];
        if (Math.max(red, green, blue) - Math.min(red, green, blue) > 60) coloured += 1;
      }
      return coloured > 300;
    },
    symbol,
    { polling: 50, timeout: 60_000 },
  );
