import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const INDICATORS = "brantel-indicators-v1";
const make = (defId: string, params = {}) => ({ id: defId, defId, params, colors: {}, widths: {} });

test("a chart draws its indicators, names them under the pointer and lets a VWAP's first candle be clicked", async () => {
  const byPanel = { "chart-main": [make("vwap", { anker: "manuell" }), make("rsi"), make("macd")] };
  const storage = { ...KNOWS_TERMINAL, [INDICATORS]: { state: { byPanel }, version: 1 } };
  const { page } = await launch({ storage });
  const chart = page.locator('[data-tagebuch-symbol="XAUUSD"]');
  const legend = page.getByText("Indikatoren:").first().locator("..");
  await page.getByText("Kurse werden aktualisiert").first().waitFor();

  // The middle level of the second pane; the panes are rows of a table, with separators between them.
  const strengthPane = chart.locator("tr").nth(2);
  const tooltip = page.getByRole("tooltip");
  const pointAt = async (shareOfHeight: number) => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await strengthPane.boundingBox()) ?? {};
    await page.mouse.move(x + width * 0.8, y + height * shareOfHeight);
    return (await tooltip.count()) > 0 ? tooltip.innerText() : "";
  };
  await expect.poll(() => pointAt(0.5)).toMatch(/^50-Linie\s+RSI 14$/);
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
