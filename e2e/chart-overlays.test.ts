import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const BITCOIN = { groupSymbols: { blue: "BTCUSD" }, groupTimeframes: { blue: "M15" } };
const storage = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: BITCOIN, version: 0 } };

test("a chart shows the server's market data, and says which data can't be loaded", async () => {
  const { page, world, shell } = await launch({ storage });
  await page.setViewportSize({ width: 1480, height: 900 });
  const chart = page.locator('[data-tagebuch-symbol="BTCUSD"]');
  const toggle = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await page.getByText("Kurse werden aktualisiert").first().waitFor();

  // The list of patterns is collapsed at first. The user can hide it, and show it again from the menu.
  const patterns = page.getByRole("region", { name: /^Formationen \(\d+\)/ });
  await page.getByRole("button", { name: /^Formationen \(\d+\)/ }).click();
  await patterns.getByRole("checkbox").first().check();
  await expect.poll(() => page.getByRole("combobox", { name: /Chartformationen/ }).innerText()).toContain("M5: ");
  await patterns.getByRole("button", { name: /^Feld ausblenden/ }).click();
  await patterns.waitFor({ state: "detached" });
  await shell.clickMenu("view.toggleFormationenFeld");
  await patterns.waitFor();

  // A tooltip explains the line under the pointer.
  await toggle("Grosse Positionen");
  const { x, y, width, height } = (await chart.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  const tooltip = page.getByRole("tooltip").filter({ hasText: "Liquidation" });
  let down = 0;
  await expect
    .poll(async () => {
      down = (down + 5) % (height - 40);
      await page.mouse.move(x + 0.8 * width, y + down);
      // A busy page shows the tooltip some frames later, so keep the pointer there until then.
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
