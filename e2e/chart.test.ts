import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { REMOTE } from "./order-ticket";
import { NOON } from "./terminal";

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

test("the chart of an account on another computer says until when its candles go, and gets the missing ones", async () => {
  const terminal = await launch({
    past: ({ server }) => {
      server.relay.candlesUntil = NOON - 4 * 3_600_000;
    },
    storage: {
      ...KNOWS_TERMINAL,
      "brantel-trade-source-v1": { state: { viewSourceOverride: { "chart-main": REMOTE.id } }, version: 0 },
      "brantel-symbol-groups-v1": { state: { groupTimeframes: { blue: "M15" } }, version: 0 },
    },
  });
  const said = () => terminal.page.getByText(/^Kerzen bis .*, danach eine Lücke$/).allInnerTexts();
  await expect.poll(said).toEqual([expect.stringContaining("16.09., 08:00")]);
  terminal.world.server.relay.candlesUntil = Number.POSITIVE_INFINITY;
  await terminal.passTime(6 * 60_000);
  await expect.poll(said).toEqual([]);
});
