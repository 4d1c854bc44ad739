import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const at = (iso: string) => Date.parse(`${iso}Z`);
/**
 * The charts, and how far back their candles must go. The year has Easter, Christmas and the other German holidays. The
 * American share wasn't traded at Thanksgiving, in the middle of a week.
 */
const CHARTS = [
  { symbol: "DAX40", timeframe: "D1", group: "blue", since: "2026-01-05T00:00" },
  { symbol: "KORB.DE", timeframe: "H4", group: "green", since: "2026-04-02T12:00" },
  { symbol: "TLRG.US", timeframe: "H1", group: "red", since: "2026-11-25T15:00" },
];
const HEIGHT = 400;

const stored = (state: object, version = 0) => ({ state, version });
const byGroup = (key: "symbol" | "timeframe") => Object.fromEntries(CHARTS.map((chart) => [chart.group, chart[key]]));
const panels = CHARTS.map(({ symbol, group }, index) => {
  const place = { x: 0, y: HEIGHT * index, width: 1400, height: HEIGHT, z: index + 1 };
  return { id: `chart-${group}`, component: "chart", title: symbol, ...place };
});
const storage = {
  ...KNOWS_TERMINAL,
  "brantel-symbol-groups-v1": stored({
    groupSymbols: byGroup("symbol"),
    groupTimeframes: byGroup("timeframe"),
    panelGroups: Object.fromEntries(CHARTS.map(({ group }) => [`chart-${group}`, group])),
  }),
  "brantel-terminal-workspace-v1": stored(
    { currentConfig: { panelMode: "float", floatModel: { panels, nextZ: panels.length + 1 } } },
    2,
  ),
};

test("after New Year, charts still have their candles from before the holidays", async () => {
  // The labels of a busy user's alerts would cover the left edge of the charts, where the test reads the time.
  const { page } = await launch({ now: at("2027-01-04T15:02"), alwaysOpen: false, full: false, storage });
  await page.setViewportSize({ width: 1480, height: HEIGHT * CHARTS.length + 100 });
  // Note for each chart the time of the candle under the pointer.
  await page.evaluate(() => {
    const pointedAt: Record<string, number | null> = {};
    Object.assign(window, { pointedAt });
    addEventListener("brantel:crosshair", (event) => {
      const { quelle, time } = (event as CustomEvent).detail;
      pointedAt[quelle] = time;
    });
  });
  /** Shows more candles, and returns the time of the candle at the chart's left edge. */
  const zoomOut = async ({ symbol, group }: (typeof CHARTS)[number]) => {
    const chart = page.locator(`[data-tagebuch-symbol="${symbol}"]`);
    await chart.hover();
    await page.mouse.wheel(0, 300);
    await chart.hover({ position: { x: 30, y: 50 } });
    const times = await page.evaluate(() => (window as unknown as { pointedAt: Record<string, number> }).pointedAt);
    return times[`chart-${group}`] ?? Number.POSITIVE_INFINITY;
  };
  for (const chart of CHARTS)
    await expect.poll(() => zoomOut(chart), { message: chart.symbol }).toBeLessThanOrEqual(at(chart.since) / 1000);
});
