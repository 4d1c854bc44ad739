import { type Browser, chromium } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { benchHost } from "./chart-host";
import { showWindows } from "./chart-page";
import type { Row } from "./row";

const BARS = 50_000;
const DRAWINGS = 200;
const MOVES = 300;
const ROUNDS = 3;
const PANEL = { id: "chart-1", component: "chart", title: "Chart", x: 0, y: 0, width: 1400, height: 780, z: 1 };

/** Compares dragging a drawing with dragging the chart itself, because both repaint the whole chart. */
export const row: Row = {
  name: `A frame while dragging one of ${DRAWINGS} drawings on 50,000 bars`,
  unit: "ms",
  against: "the same chart dragged without any",
  async measure() {
    const browser = await chromium.launch({
      executablePath: needChromium(),
      args: ["--allow-file-access-from-files"],
    });
    try {
      // Measure both in turns and take the fastest round of each, because other programs would hide the small
      // difference.
      const [value, baseline]: [number[], number[]] = [[], []];
      for (let round = 0; round < ROUNDS; round++) {
        value.push(await workPerFrame(browser, drawings()));
        baseline.push(await workPerFrame(browser, []));
      }
      return { value: Math.min(...value), baseline: Math.min(...baseline) };
    } finally {
      await browser.close();
    }
  },
};

/** Returns the work of the page's main thread per frame, in ms. */
async function workPerFrame(browser: Browser, drawings: readonly object[]): Promise<number> {
  const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
  await page.addInitScript(benchHost, BARS);
  await page.addInitScript((record) => localStorage.setItem("brantel-drawings-v2", JSON.stringify(record)), {
    state: { drawings },
    version: 2,
  });
  await showWindows(page, [PANEL]);
  await page.waitForFunction(() => window.bench.painted() >= 1);
  // The first price shows how far the account's clock is ahead. Drawings need this to find their candles.
  await page.evaluate(() => window.bench.tick());
  await page.waitForTimeout(1500);
  const cdp = await page.context().newCDPSession(page);
  await cdp.send("Performance.enable");
  const work = async () => {
    const { metrics } = await cdp.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
  };
  await page.evaluate(() => {
    const counter = { frames: 0 };
    const count = () => {
      counter.frames += 1;
      requestAnimationFrame(count);
    };
    count();
    Object.assign(window, { counter });
  });
  const frames = () => page.evaluate(() => (window as unknown as { counter: { frames: number } }).counter.frames);

  await page.mouse.move(500, 400);
  await page.mouse.down();
  const [workBefore, framesBefore] = [await work(), await frames()];
  for (let move = 0; move < MOVES; move++) await page.mouse.move(500 + (move % 60) * 3, 400 + (move % 40) * 3);
  const each = ((await work()) - workBefore) / ((await frames()) - framesBefore);
  await page.mouse.up();
  const moved = await page.evaluate(() => {
    dispatchEvent(new Event("pagehide"));
    return JSON.parse(localStorage.getItem("brantel-drawings-v2") ?? "null")?.state.drawings.at(-1)?.points[0].price;
  });
  if (drawings.length > 0 && moved === BOX_BOTTOM) throw new Error("No drawing was dragged");
  await page.close();
  return each;
}

/** The lower edge of the box, far below the random prices around 1.1. */
const BOX_BOTTOM = 0.5;

/**
 * Returns lines across the whole chart, and one box over all of it, so that the pointer hits a drawing everywhere. The
 * box begins after the last candle, because the magnet would move a corner at a candle to the candle's price, and with
 * it the whole box out of sight. This edge is in view, because a box without a visible edge can't be dragged.
 */
function drawings(): object[] {
  const now = Math.floor(Date.now() / 60_000) * 60;
  const base = { panelId: "chart-1", symbol: "EURUSD", createdAt: 1, color: "#3b82f6" };
  const lines = Array.from({ length: DRAWINGS - 1 }, (_, at) => ({
    ...base,
    id: `line-${at}`,
    type: "trendline",
    points: [
      { time: now - (at + 60) * 60, price: 1 },
      { time: now - at * 60, price: 1.2 },
    ],
  }));
  const box = {
    ...base,
    id: "box",
    type: "rectangle",
    points: [
      { time: now + 50 * 60, price: BOX_BOTTOM },
      { time: now - 2000 * 60, price: 2 },
    ],
  };
  return [...lines, box];
}
