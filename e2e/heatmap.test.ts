import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { ask } from "../standins/world-client";
import { launch } from "./harness";

const HEATMAP = { id: "heat", component: "liquidityHeatmap", title: "", x: 0, y: 0, width: 1000, height: 700, z: 1 };
const currentConfig = { panelMode: "float", floatModel: { panels: [HEATMAP], nextZ: 2 } };
const storage = {
  ...KNOWS_TERMINAL,
  "brantel-terminal-workspace-v1": { state: { currentConfig }, version: 2 },
  "brantel-symbol-groups-v1": { state: { groupSymbols: { blue: "BTCUSD", green: "BTCUSD" } }, version: 0 },
};

test("the heatmap shows the recorded order book, and says if the live order book is interrupted", async () => {
  const { page, world } = await launch({ storage });
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.getByText("Historie: Server").waitFor();
  await page.getByText(/Preis-Level im Buch/).waitFor();

  // The value under the pointer is half an hour old, and must be the same as the server's record.
  await page.getByRole("button", { name: "Pausieren" }).click();
  const now = world.clock.now();
  const answer = await ask(
    world,
    `https://kestrova.test/api/market/history/orderbook-bands?symbol=BTCUSDT&resolution=1m&from=${now - 3_600_000}&to=${now}`,
    { headers: { Cookie: world.env.KESTROVA_WORLD_SESSION as string } },
  );
  const heat = page.getByRole("img", { name: /Orderbuch-Heatmap/ });
  const { width = 0, height = 0 } = (await heat.boundingBox()) ?? {};
  await heat.hover({ position: { x: 0.4 * width, y: 0.3 * height } });
  const [price = 0, millions = 0] = await page
    .locator("dd")
    .allInnerTexts()
    .then((texts) => texts.map((text) => Number.parseFloat(text.replace("$", ""))));
  const band = price - answer.json.bucketSize / 2;
  const recorded = (answer.json.frames as { a: [string, string][] }[]).map(
    ({ a }) => Number(a.find(([level]) => Number(level) === band)?.[1] ?? 0) * band,
  );
  expect(millions).toBeGreaterThan(0);
  const unit = recorded.some((usd) => usd >= 1e6) ? 1e6 : 1e3;
  expect(recorded.map((usd) => (usd / unit).toFixed(unit === 1e6 ? 2 : 1))).toContain(
    millions.toFixed(unit === 1e6 ? 2 : 1),
  );
  await page.getByRole("button", { name: "Fortsetzen" }).click();

  const { binance } = world.exchanges;
  binance.sockets.refuse = true;
  binance.dropSockets();
  const silence = page.getByText(/Verbinde mit dem Binance-Orderbuch … · \d+ s/);
  await silence.waitFor();
  binance.sockets.refuse = false;
  await silence.waitFor({ state: "detached" });
});
