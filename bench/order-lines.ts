import { Terminal } from "../e2e/terminal";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import type { Row } from "./row";

const SETTLE_MS = 5000;
const MEASURE_MS = 15_000;
const BITCOIN = { groupSymbols: { blue: "BTCUSD" }, groupTimeframes: { blue: "M1" } };

/** Measures how much work the lines add to a chart while live prices arrive. */
export const row: Row = {
  name: "Work per second of a live chart with 20 order and plan lines",
  unit: "ms",
  against: "the same chart without them",
  async measure() {
    const storage = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: BITCOIN, version: 0 } };
    const terminal = await Terminal.prepare({ connected: 0, exchanges: ["bitget"], storage });
    try {
      await terminal.start();
      const { page } = terminal;
      await page
        .getByRole("button", { name: /Bitget/ })
        .first()
        .click();
      const lines = placeLines(terminal);
      await page.locator('[data-price-line^="crypto-entry-"]').waitFor();
      const baseline = await workPerSecond(terminal);
      lines();
      const drawn = page.locator('[data-price-line^="crypto-sl-"], [data-price-line^="spot-1"]');
      await drawn.nth(19).waitFor({ state: "attached" });
      return { value: await workPerSecond(terminal), baseline };
    } finally {
      await terminal.close();
    }
  },
};

/** Opens a position. Returns a function that adds its stops and some spot orders, all close to the price. */
function placeLines({ world }: Terminal): () => void {
  const account = world.server.crypto.account("bitget");
  const price = world.market.quote("BTCUSD")?.last ?? 0;
  const future = { symbol: "BTCUSDT", leverage_acknowledged: true };
  const long = { ...future, market: "futures", side: "long", action: "open", orderType: "market", size: "0.01" };
  account.order(long, "long");
  return () => {
    for (let at = 1; at <= 10; at++) {
      const below = (price * (1 - 0.002 - at * 0.0003)).toFixed(1);
      account.plans.placeTpsl({
        ...future,
        holdSide: "long",
        planType: "loss_plan",
        size: "0.001",
        triggerPrice: below,
      });
      const buy = { market: "spot", symbol: "BTCUSDT", side: "buy", orderType: "limit", size: "0.001", price: below };
      account.order(buy, `buy-${at}`);
    }
  };
}

/** Returns the work of the page's main thread per second, in ms. */
async function workPerSecond({ page }: Terminal): Promise<number> {
  const cdp = await page.context().newCDPSession(page);
  await cdp.send("Performance.enable");
  const work = async () => {
    const { metrics } = await cdp.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
  };
  await page.waitForTimeout(SETTLE_MS);
  // Simulate pointer movement, because the terminal shows prices less often while nobody uses it.
  await page.evaluate(() => window.dispatchEvent(new Event("pointermove")));
  const before = await work();
  await page.waitForTimeout(MEASURE_MS);
  return ((await work()) - before) / (MEASURE_MS / 1000);
}
