import { readFileSync } from "node:fs";
import type * as ChartKit from "lightweight-charts";
import type { Page } from "playwright-core";
import { Terminal } from "../e2e/terminal";
import { CHART_KIT } from "./chart-page";
import type { Row } from "./row";

/** What a start leaves to be done is over by then. */
const SETTLE_MS = 25_000;
const ROUNDS = 4;
const SECONDS = 5;
const SYMBOL = "XAUUSD";

export const row: Row = {
  name: "A live chart left alone, of one core",
  unit: "%",
  against: "the bare chart kit with the same prices",
  /** The whole program as it starts, at the market's own pace, painted without a graphics card. */
  async measure() {
    const terminal = await Terminal.prepare();
    try {
      await terminal.start();
      const { page, world } = terminal;
      await page.getByText("Kurse werden aktualisiert").first().waitFor();
      await page.waitForTimeout(SETTLE_MS);
      const value = await shareOfCore(page);
      await page.evaluate(readFileSync(CHART_KIT, "utf8"));
      await page.evaluate(showKitAlone, { symbol: SYMBOL, bars: world.market.bars(SYMBOL, "H1", 500) });
      await page.waitForTimeout(1_000);
      return { value, baseline: await shareOfCore(page) };
    } finally {
      await terminal.close();
    }
  },
};

/** What all processes of the browser take together. Whatever else the machine does only ever adds to it. */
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

/** Runs in the page, in place of the terminal and in the size of its chart. */
function showKitAlone({ symbol, bars }: { symbol: string; bars: number[][] }): void {
  const kit = (window as unknown as { LightweightCharts: typeof ChartKit }).LightweightCharts;
  const { clientWidth: width = 0, clientHeight: height = 0 } = document.querySelector("[data-tagebuch-symbol]") ?? {};
  const place = document.createElement("div");
  document.body.replaceChildren(place);
  const series = kit.createChart(place, { width, height }).addSeries(kit.CandlestickSeries);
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
