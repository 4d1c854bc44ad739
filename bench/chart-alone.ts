import { type ChartPage, compareCharts } from "./chart-page";
import type { Row } from "./row";

const SECONDS = 10;
/** As many as a chart has that nobody scrolled back. */
const BARS = 500;
const PRICES_PER_SECOND = 20;

export const row: Row = {
  name: "A live chart left alone, of one core",
  unit: "%",
  against: "the bare chart kit",
  measure: () => compareCharts(1, followAlone, BARS),
};

/** What all processes of the browser take together. */
async function followAlone({ page }: ChartPage): Promise<number> {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const cpuSeconds = async () => {
    const { processInfo } = (await browser?.send("SystemInfo.getProcessInfo")) ?? { processInfo: [] };
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  };
  const before = await cpuSeconds();
  // Without frames of the bench's own: only what the chart asks for is drawn.
  await page.evaluate((ms) => {
    setInterval(() => window.bench.tick(), ms);
  }, 1000 / PRICES_PER_SECOND);
  await page.waitForTimeout(SECONDS * 1000);
  return (((await cpuSeconds()) - before) / SECONDS) * 100;
}
