import { Terminal } from "../e2e/terminal";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import type { Row } from "./row";

/** Each coin occurs twice, because traders often watch a pair in two timeframes. */
const COINS = ["BTC", "ETH", "SOL", "BTC", "ETH", "SOL"];
const SETTLE_MS = 10_000;
const MEASURE_MS = 60_000;
const SIZE = { width: 460, height: 270 };

export const row: Row = {
  name: "Requests for six charts of an exchange and its order panel",
  unit: "a minute",
  against: "one chart and the panel",
  measure: async () => ({ value: await requestsFor(COINS), baseline: await requestsFor(COINS.slice(0, 1)) }),
};

async function requestsFor(coins: string[]): Promise<number> {
  const terminal = await Terminal.prepare({ connected: 0, exchanges: ["bitget"], storage: storageWith(coins) });
  const { world } = terminal;
  // Remove the last other account, so that the charts choose the exchange by themselves.
  world.accounts.remove("mt5-remote");
  const count = () =>
    [...world.server.requests].reduce((sum, [route, times]) => sum + (route.includes("/crypto/trade/") ? times : 0), 0);
  try {
    await terminal.start();
    const { page } = terminal;
    await page
      .getByRole("button", { name: "Kaufen", exact: true })
      .nth(coins.length - 1)
      .waitFor();
    await page.waitForTimeout(SETTLE_MS);
    const before = count();
    await page.waitForTimeout(MEASURE_MS);
    return count() - before;
  } finally {
    await terminal.close();
  }
}

/** Returns stored settings with a floating window for each chart, side by side, and one for the order panel. */
function storageWith(coins: string[]) {
  const charts = coins.map((coin, at) => ({
    ...SIZE,
    id: at === 0 ? "chart-main" : `chart-${at + 1}`,
    component: "chart",
    params: { symbol: `${coin}USD`, timeframe: "M15" },
    x: (at % 2) * SIZE.width,
    y: Math.floor(at / 2) * SIZE.height,
    z: at + 1,
  }));
  const trade = { id: "trade", component: "trade", x: 2 * SIZE.width, y: 0, width: 340, height: 700, z: 9 };
  const config = { panelMode: "float", floatModel: { panels: [...charts, trade], nextZ: 10 } };
  const panelGroups = Object.fromEntries(charts.slice(1).map(({ id }) => [id, "none"]));
  const groups = { groupSymbols: { blue: `${coins[0]}USD` }, panelGroups };
  return {
    ...KNOWS_TERMINAL,
    "brantel-symbol-groups-v1": { state: groups, version: 0 },
    "brantel-terminal-workspace-v1": { state: { currentConfig: config }, version: 2 },
  };
}
