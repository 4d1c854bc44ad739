import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { type CDPSession, chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { benchHost } from "./chart-host";

declare global {
  interface Window {
    bench: ReturnType<typeof benchHost>;
  }
}

const ROOT = join(import.meta.dirname, "..");
export const CHART_KIT = join(ROOT, "node_modules/lightweight-charts/dist/lightweight-charts.standalone.production.js");
export const BARS = 50_000;

export interface Size {
  width: number;
  height: number;
}

export interface ChartPage {
  page: Page;
  cdp: CDPSession;
}

/**
 * Runs `measure` on the terminal's page, and then on a page that uses only the chart library. Both pages show the same
 * number of charts with 50,000 bars each, in the same size. `bareSize` is this size on the second page, and null on the
 * terminal's page.
 */
export async function compareCharts<Figures>(
  charts: number,
  measure: (page: ChartPage, bareSize: Size | null) => Promise<Figures>,
): Promise<{ value: Figures; baseline: Figures }> {
  const args = ["--allow-file-access-from-files"];
  const browser = await chromium.launch({ executablePath: needChromium(), args });
  const measured = async (show: (page: Page) => Promise<void>, bareSize: Size | null = null) => {
    const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
    await page.addInitScript(benchHost, BARS);
    await show(page);
    await page.waitForFunction((count) => window.bench.painted() >= count, charts);
    await page.waitForTimeout(1000);
    return { page, value: await measure({ page, cdp: await page.context().newCDPSession(page) }, bareSize) };
  };
  try {
    const terminal = await measured((page) => showTerminal(page, charts));
    const size = await terminal.page.evaluate(() => {
      const { clientWidth, clientHeight } = document.querySelector("[data-tagebuch-symbol]") ?? document.body;
      return { width: clientWidth, height: clientHeight };
    });
    await terminal.page.close();
    const bare = await measured((page) => showKit(page, charts, size), size);
    return { value: terminal.value, baseline: bare.value };
  } finally {
    await browser.close();
  }
}

async function showTerminal(page: Page, charts: number): Promise<void> {
  const [width, height] = charts > 1 ? [480, 400] : [1400, 780];
  const panels = Array.from({ length: charts }, (_, at) => ({
    id: `chart-${at + 1}`,
    component: "chart",
    title: "Chart",
    x: (at % 3) * width,
    y: Math.floor(at / 3) * height,
    width,
    height,
    z: at + 1,
  }));
  // Open another window, because the terminal opens its standard windows if none is stored.
  if (charts === 0)
    panels.push({ id: "news", component: "news", title: "", x: 0, y: 500, width: 300, height: 200, z: 1 });
  await showWindows(page, panels);
}

/** Opens the terminal with these windows. All charts show this symbol with 1-minute candles. */
export async function showWindows(page: Page, panels: readonly object[], symbol = "EURUSD"): Promise<void> {
  const currentConfig = { panelMode: "float", floatModel: { panels, nextZ: panels.length + 1 } };
  const groups = {
    groupSymbols: { blue: symbol, green: symbol },
    groupTimeframes: { blue: "M1", green: "M1" },
  };
  const storage = {
    ...KNOWS_TERMINAL,
    "brantel-terminal-workspace-v1": { state: { currentConfig }, version: 2 },
    "brantel-symbol-groups-v1": { state: groups, version: 0 },
  };
  await page.addInitScript((records) => {
    for (const [key, record] of Object.entries(records)) localStorage.setItem(key, JSON.stringify(record));
  }, storage);
  await page.goto(pathToFileURL(join(ROOT, "dist/index.html")).href);
}

async function showKit(page: Page, charts: number, size: Size): Promise<void> {
  await page.goto("about:blank");
  await page.addScriptTag({ path: CHART_KIT });
  await page.evaluate(
    ({ count, box }) => {
      for (let chart = 0; chart < count; chart++) window.bench.showBare(box);
    },
    { count: charts, box: size },
  );
}

/**
 * The number of prices before the measurement, because everything takes longer the first time. A new minute begins
 * during these prices, so the first new candle isn't measured either.
 */
const WARM_UP_PRICES = 4;

/**
 * Returns the script time for each of `count` prices in ms, including drawing, in ascending order. Every 40th price
 * begins a new minute, and after the next price, the terminal requests the account's bars again. Only the time of the
 * page's own thread counts, so other programs have less influence.
 */
export async function priceTimes({ page, cdp }: ChartPage, count: number): Promise<number[]> {
  await cdp.send("Performance.enable", { timeDomain: "threadTicks" });
  const scripts = async () =>
    (await cdp.send("Performance.getMetrics")).metrics.find(({ name }) => name === "ScriptDuration")?.value ?? 0;
  const times: number[] = [];
  for (let round = 0; round < WARM_UP_PRICES + count; round++) {
    await page.evaluate(() => window.bench.rest());
    const before = await scripts();
    await page.evaluate(() => window.bench.showPrice());
    times.push(((await scripts()) - before) * 1000);
  }
  return times.slice(WARM_UP_PRICES).sort((a, b) => a - b);
}

/** Returns the memory that the page's scripts use, in MB. */
export async function heapOf(page: Page, cdp: CDPSession): Promise<number> {
  // Collect the garbage twice, because data of the last frames is released a little later.
  for (let step = 0; step < 2; step++) {
    await page.waitForTimeout(500);
    await cdp.send("HeapProfiler.collectGarbage");
  }
  return (await cdp.send("Runtime.getHeapUsage")).usedSize / 1e6;
}
