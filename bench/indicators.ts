import { chromium, type Page } from "playwright-core";
import type { IndicatorInstance } from "../page/indicators/indicator-store";
import { needChromium } from "../scripts/browsers.mjs";
import { benchHost } from "./chart-host";
import { BARS, heapOf, priceTimes, showWindows } from "./chart-page";
import type { Row } from "./row";

const TEN = ["sma", "ema", "bb", "supertrend", "pivots", "vwap", "rsi", "macd", "atr", "ttm_squeeze"];
const PIVOTS = ["pivots"];
const CHART = "chart-1";
const MINUTES_A_DAY = 1440;

interface Figures {
  /** The time in ms from the page's start until the chart is drawn with all its panes. */
  shown: number;
  /** The time for each price in ms, in ascending order. */
  ticks: number[];
  heapBefore: number;
  heapAfter: number;
}

const measured = new Map<readonly string[], Promise<Figures>>();

function figuresWith(indicators: readonly string[]): Promise<Figures> {
  const known = measured.get(indicators) ?? followChart(indicators);
  measured.set(indicators, known);
  return known;
}

const NONE: readonly string[] = [];

const rowOf = (name: string, indicators: readonly string[], figure: (figures: Figures) => number): Row => ({
  name,
  unit: "ms",
  against: "the same chart without them",
  async measure() {
    return { baseline: figure(await figuresWith(NONE)), value: figure(await figuresWith(indicators)) };
  },
});

const memory: Row = {
  name: "Script memory with 10 indicators after a day of minutes",
  unit: "MB",
  against: "the same page before it",
  async measure() {
    const { heapBefore, heapAfter } = await figuresWith(TEN);
    return { value: heapAfter, baseline: heapBefore };
  },
};

export const row = [
  rowOf("One live price on 50,000 bars with 10 indicators, median", TEN, ({ ticks }) => ticks[100] ?? 0),
  rowOf("One live price on 50,000 bars with 10 indicators, 99th percentile", TEN, ({ ticks }) => ticks[198] ?? 0),
  rowOf("The same with Pivot Points, median", PIVOTS, ({ ticks }) => ticks[100] ?? 0),
  rowOf("The same with Pivot Points, 99th percentile", PIVOTS, ({ ticks }) => ticks[198] ?? 0),
  rowOf("From the start to a chart with 10 indicators", TEN, ({ shown }) => shown),
  memory,
];

async function followChart(indicators: readonly string[]): Promise<Figures> {
  const browser = await chromium.launch({
    executablePath: needChromium(),
    args: ["--allow-file-access-from-files"],
  });
  try {
    const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
    await page.addInitScript(benchHost, BARS);
    await page.addInitScript(storeIndicators, { panel: CHART, indicators });
    await showWindows(page, [{ id: CHART, component: "chart", title: "", x: 0, y: 0, width: 1400, height: 780, z: 1 }]);
    const shown = await untilShown(page, indicators === TEN ? 5 : 1);
    await page.waitForTimeout(2000);
    const cdp = await page.context().newCDPSession(page);
    const ticks = await priceTimes({ page, cdp }, 201);
    const heapBefore = await heapOf(page, cdp);
    if (indicators === TEN) await page.evaluate((minutes) => window.bench.passMinutes(minutes), MINUTES_A_DAY);
    return { shown, ticks, heapBefore, heapAfter: await heapOf(page, cdp) };
  } finally {
    await browser.close();
  }
}

/** Runs in the page. An indicator without stored parameters uses the default ones. */
function storeIndicators({ panel, indicators }: { panel: string; indicators: readonly string[] }): void {
  const list = indicators.map((defId): IndicatorInstance => ({ id: defId, defId, params: {}, colors: {}, widths: {} }));
  localStorage.setItem("brantel-indicators-v1", JSON.stringify({ state: { byPanel: { [panel]: list } }, version: 1 }));
}

/**
 * Waits until the chart has this many panes. The chart library draws a table with a row for each pane, each separator
 * and the time axis.
 */
async function untilShown(page: Page, panes: number): Promise<number> {
  await page.waitForFunction(
    (count) => window.bench.painted() > 0 && document.querySelectorAll("[data-tagebuch-symbol] tr").length >= 2 * count,
    panes,
    { polling: "raf" },
  );
  return page.evaluate(() => performance.now());
}
