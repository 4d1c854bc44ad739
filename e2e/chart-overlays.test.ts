import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const BITCOIN = { groupSymbols: { blue: "BTCUSD" }, groupTimeframes: { blue: "M15" } };
const storage = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: BITCOIN, version: 0 } };

test("a chart shows what the server finds in the market, and says what it can't get", async () => {
  const { page, world, shell } = await launch({ storage });
  await page.setViewportSize({ width: 1480, height: 900 });
  const chart = page.locator('[data-tagebuch-symbol="BTCUSD"]');
  const toggle = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await page.getByText("Kurse werden aktualisiert").first().waitFor();

  // The list of patterns begins folded, goes, and comes back by the menu.
  const patterns = page.getByRole("region", { name: /^Formationen \(\d+\)/ });
  await page.getByRole("button", { name: /^Formationen \(\d+\)/ }).click();
  await patterns.getByRole("checkbox").first().check();
  await expect.poll(() => page.getByRole("combobox", { name: /Chartformationen/ }).innerText()).toContain("M5: ");
  await patterns.getByRole("button", { name: /^Feld ausblenden/ }).click();
  await patterns.waitFor({ state: "detached" });
  await shell.clickMenu("view.toggleFormationenFeld");
  await patterns.waitFor();

  // A line under the pointer tells whose it is.
  await toggle("Grosse Positionen");
  const { x, y, width, height } = (await chart.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  const tooltip = page.getByRole("tooltip").filter({ hasText: "Liquidation" });
  let down = 0;
  await expect
    .poll(async () => {
      down = (down + 5) % (height - 40);
      await page.mouse.move(x + 0.8 * width, y + down);
      // A busy page shows it some frames later, when the pointer must still be there.
      await page.evaluate(() => new Promise((shown) => requestAnimationFrame(() => requestAnimationFrame(shown))));
      return tooltip.isVisible();
    })
    .toBe(true);

  world.server.fail("/api/public/daten/liquidationen-blasen", { body: { ok: true, daten: { blasen: [null] } } });
  await toggle("Liq-Blasen");
  await page.getByText("Liquidations-Blasen gerade nicht verfügbar").waitFor();
  world.server.fail("/api/public/daten/zyklus", { delayMs: 500 });
  await toggle("Zyklus");
  await page.getByText(/Tag \d+ nach dem Halving/).waitFor();
});
