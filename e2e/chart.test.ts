import { expect, test } from "vitest";
import { launch } from "./harness";

test("a chart shows the account's candles, follows the price, and loads older candles at its left end", async () => {
  const { page, world } = await launch();
  const chart = page.locator('[data-tagebuch-symbol="XAUUSD"]');
  const picture = async () => (await chart.screenshot()).toString("base64");
  await page.getByText("Kurse werden aktualisiert").first().waitFor();

  world.market.halt("XAUUSD", true);
  let still = "";
  const hasMoved = async () => {
    const before = still;
    still = await picture();
    return still !== before;
  };
  await expect.poll(hasMoved).toBe(false);
  world.market.halt("XAUUSD", false);
  world.market.move("XAUUSD", 20);
  await expect.poll(hasMoved).toBe(true);

  world.bridges.faults.silentMethod = "history";
  await chart.hover();
  await expect
    .poll(async () => {
      await page.mouse.wheel(-2000, 0);
      return page.getByText("Lade ältere Kerzen").isVisible();
    })
    .toBe(true);
});
