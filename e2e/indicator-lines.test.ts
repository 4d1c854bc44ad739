import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const INDICATORS = "brantel-indicators-v1";
const make = (defId: string, params = {}) => ({ id: defId, defId, params, colors: {}, widths: {} });

test("a chart draws its indicators, names the line under the pointer, and lets the user pick a VWAP's start", async () => {
  const byPanel = { "chart-main": [make("vwap", { anker: "manuell" }), make("rsi"), make("macd")] };
  const storage = { ...KNOWS_TERMINAL, [INDICATORS]: { state: { byPanel }, version: 1 } };
  const { page } = await launch({ storage });
  const chart = page.locator('[data-tagebuch-symbol="XAUUSD"]');
  const legend = page.getByText("Indikatoren:").first().locator("..");
  await page.getByText("Kurse werden aktualisiert").first().waitFor();

  // Point at the middle level in the second pane. The panes are rows of a table, with separators between them.
  const strengthPane = chart.locator("tr").nth(2);
  const tooltip = page.getByRole("tooltip");
  const pointAt = async (shareOfHeight: number) => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await strengthPane.boundingBox()) ?? {};
    await page.mouse.move(x + width * 0.8, y + height * shareOfHeight);
    return (await tooltip.count()) > 0 ? tooltip.innerText() : "";
  };
  await expect.poll(() => pointAt(0.5)).toMatch(/^50-Linie\s+RSI 14$/);
  await page.mouse.wheel(0, 300);
  await tooltip.waitFor({ state: "detached" });
  expect(await pointAt(0.02)).toBe("");

  const hint = page.getByText("Klicke auf die Kerze, ab der der VWAP rechnen soll");
  const startPick = async () => {
    await legend.getByText("VWAP (manuell)").dblclick();
    await page.getByRole("button", { name: "Im Chart setzen" }).click();
    await hint.waitFor();
  };
  const anchor = () =>
    page.evaluate((key) => {
      const { state } = JSON.parse(localStorage.getItem(key) ?? "{}");
      return state.byPanel["chart-main"][0].params.ankerZeit;
    }, INDICATORS);
  await startPick();
  await page.keyboard.press("Escape");
  await hint.waitFor({ state: "detached" });
  expect(await anchor()).toBeUndefined();

  await startPick();
  await chart.click({ position: { x: 300, y: 100 } });
  await hint.waitFor({ state: "detached" });
  await expect.poll(anchor).toBeGreaterThan(0);

  await legend.getByRole("button", { name: "Im Chart ausblenden" }).nth(1).click();
  await expect.poll(() => chart.locator("tr").count()).toBe(4);
});

test("the day's VWAP is the same for all price sources, even if the chart starts in the middle of the day", async () => {
  const groups = { groupSymbols: { blue: "BTCUSD" }, groupTimeframes: { blue: "M1" } };
  const storage = {
    ...KNOWS_TERMINAL,
    "brantel-symbol-groups-v1": { state: groups, version: 0 },
    [INDICATORS]: { state: { byPanel: { "chart-main": [make("vwap")] } }, version: 1 },
  };
  const { page, world } = await launch({ storage });
  const chart = page.locator('[data-tagebuch-symbol="BTCUSD"]');
  await page.getByText("Kurse werden aktualisiert").first().waitFor();
  const today = Math.floor(world.clock.now() / 86_400_000) * 86_400;
  let [paid, volume] = [0, 0];
  for (const [time, , high, low, close, traded] of world.market.bars("BTCUSD", "M1", 1440)) {
    if (time < today) continue;
    paid += ((high + low + close) / 3) * traded;
    volume += traded;
  }

  const tooltip = page.getByRole("tooltip").filter({ hasText: "Volume Weighted Average Price" });
  const shownAverage = async () => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await chart.boundingBox()) ?? {};
    for (let down = 10; down < height; down += 5) {
      await page.mouse.move(x + width * 0.6, y + down);
      if ((await tooltip.count()) > 0) return Number(/[\d.]+$/.exec(await tooltip.innerText())?.[0]);
    }
    return 0;
  };
  for (const account of ["Nordwind Markets", "Bitget · Hauptkonto", "Südlicht Trading · Büro-PC"]) {
    await page.getByLabel("Kurs von").first().selectOption({ label: account });
    // A VWAP from the chart's first candle on, instead of from midnight on, would be wrong by about 70 dollars.
    await expect
      .poll(async () => Math.abs((await shownAverage()) - paid / volume), { message: account })
      .toBeLessThan(15);
  }
});
