import { readFileSync } from "node:fs";
import type * as ChartKit from "lightweight-charts";
import type { Page } from "playwright-core";
import { Terminal } from "../e2e/terminal";
import { CHART_KIT, type Size } from "./chart-page";
import type { Row } from "./row";

/** The time until all work that follows a start is finished. */
const SETTLE_MS = 35_000;
/** The simulated time without any input. After this time, the terminal updates less often. */
const ALONE_MS = 600_000;
const ROUNDS = 4;
const SECONDS = 5;
const SYMBOL = "XAUUSD";

interface Shares {
  terminal: number;
  kit: number;
  /** The share of a core that is needed only to receive the prices from the main process. */
  nothing: number;
}

let measured: Promise<Shares> | undefined;

const rowOf = (name: string, against: string, baseline: keyof Shares): Row => ({
  name,
  unit: "%",
  against,
  async measure() {
    measured ??= measureShares();
    const shares = await measured;
    return { value: shares.terminal, baseline: shares[baseline] };
  },
});

export const row = [
  rowOf("A live chart left alone, of one core", "the chart library alone with the same prices", "kit"),
  rowOf("The same", "an empty page that is told the same prices", "nothing"),
];

/** Measures the whole program with prices at their normal speed. Painting is included, without a graphics card. */
async function measureShares(): Promise<Shares> {
  const terminal = await Terminal.prepare({ now: Date.now() });
  try {
    await terminal.start();
    const { page, world } = terminal;
    await page.getByText("Kurse werden aktualisiert").first().waitFor();
    await terminal.passTime(ALONE_MS);
    await page.waitForTimeout(SETTLE_MS);
    const own = await shareOfCore(page);
    const size = await page.evaluate(() => {
      const { clientWidth, clientHeight } = document.querySelector("[data-tagebuch-symbol]") ?? document.body;
      return { width: clientWidth, height: clientHeight };
    });
    // Load an empty document from the same address. This ends the terminal's own work, but the main process still sends
    // prices.
    await page.route("**/*", (route) => route.fulfill({ contentType: "text/html", body: "" }));
    await page.reload();
    await page.unrouteAll();
    await page.evaluate(() => void window.terminal?.bridge?.onTick(() => {}));
    await page.waitForTimeout(1_000);
    const nothing = await shareOfCore(page);
    await page.evaluate(readFileSync(CHART_KIT, "utf8"));
    await page.evaluate(showKitAlone, { symbol: SYMBOL, bars: world.market.bars(SYMBOL, "H1", 500), size });
    await page.waitForTimeout(1_000);
    return { terminal: own, nothing, kit: await shareOfCore(page) };
  } finally {
    await terminal.close();
  }
}

/**
 * Returns the processor time of all browser processes as a percentage of one core. Other programs can only raise the
 * result, so the lowest of several rounds counts.
 */
async function shareOfCore(page: Page): Promise<number> {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const cpuSeconds = async () => {
    const { processInfo } = (await browser?.send("SystemInfo.getProcessInfo")) ?? { processInfo: [] };
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  };
  const shares: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const before = await cpuSeconds();
    await page.waitForTimeout(SECONDS * 1000);
    shares.push((((await cpuSeconds()) - before) / SECONDS) * 100);
  }
  return Math.min(...shares);
}

/** Runs in the page. Replaces the terminal with a chart of the same size that uses the chart library alone. */
function showKitAlone({ symbol, bars, size }: { symbol: string; bars: number[][]; size: Size }): void {
  const kit = (window as unknown as { LightweightCharts: typeof ChartKit }).LightweightCharts;
  const place = document.createElement("div");
  document.body.replaceChildren(place);
  const series = kit.createChart(place, size).addSeries(kit.CandlestickSeries);
  const candles = bars.map(([time, open = 0, high = 0, low = 0, close = 0]) => {
    return { time: time as ChartKit.UTCTimestamp, open, high, low, close };
  });
  series.setData(candles);
  const last = candles.at(-1);
  window.terminal?.bridge?.onTick((tick) => {
    if (tick.symbol !== symbol || !last) return;
    const close = (tick.bid + tick.ask) / 2;
    series.update({ ...last, high: Math.max(last.high, close), low: Math.min(last.low, close), close });
  });
}
