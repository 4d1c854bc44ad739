import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

/** Returns launch options for a window with only this panel, which shows Bitcoin. */
const showing = (component: string) => {
  const panel = { id: component, component, title: component, x: 0, y: 0, width: 1400, height: 560, z: 1 };
  const currentConfig = { panelMode: "float", floatModel: { panels: [panel], nextZ: 2 } };
  const groups = {
    groupSymbols: { blue: "BTCUSD" },
    groupTimeframes: { blue: "M5" },
    panelGroups: { [component]: "blue" },
  };
  return {
    storage: {
      ...KNOWS_TERMINAL,
      "brantel-terminal-workspace-v1": { state: { currentConfig }, version: 2 },
      "brantel-symbol-groups-v1": { state: groups, version: 0 },
    },
  };
};

test("a footprint is shown only with the candles of an exchange", async () => {
  const { page, world } = await launch(showing("footprint"));
  await page.setViewportSize({ width: 1480, height: 900 });
  const notice = page.getByRole("status", { name: "Footprint" });
  await notice.filter({ hasText: "Der Footprint zeigt echte Börsen-Trades" }).waitFor();
  const asked = () => world.server.requests.get("GET /api/market/history/trades");
  expect(asked()).toBeUndefined();
  await page.getByRole("combobox", { name: /Kurs/ }).first().selectOption({ label: "Bitget · Hauptkonto" });
  await notice.waitFor({ state: "detached" });
  await expect.poll(asked).toBeGreaterThan(0);
  await page.getByRole("button", { name: "Was sehe ich hier?" }).click();
  await page.getByText("Je Kerze siehst du").waitFor();
});

test("a line on a day's profile is also drawn on the charts, and can be removed", async () => {
  const { page } = await launch(showing("profil"));
  const profile = page.getByRole("img", { name: "Profil" });
  await profile.waitFor();
  const stored = (): Promise<unknown[]> =>
    page.evaluate(() => JSON.parse(localStorage.getItem("brantel-drawings-v2") ?? "{}").state?.drawings ?? []);
  const earlier = (await stored()).length;
  const drawn = async () => (await stored()).slice(earlier);
  const { x, y } = (await profile.boundingBox()) ?? { x: 0, y: 0 };
  await page.getByRole("button", { name: "Linie", exact: true }).click();
  await page.mouse.click(x + 60, y + 150);
  await page.keyboard.press("Escape");
  await expect.poll(drawn).toMatchObject([{ type: "horizontal", symbol: "BTCUSD", sync: true }]);
  await page.mouse.click(x + 60, y + 150, { button: "right" });
  await page.getByRole("menuitem", { name: /^Linie .* entfernen$/ }).click();
  await expect.poll(drawn).toEqual([]);
});

test("the market compass keeps its last data while the server can't be reached", async () => {
  const { page, world } = await launch(showing("marktkompass"));
  await page.getByText("Käuferanteil 10 min").waitFor();
  world.server.fail("/api/public/daten/marktkompass", { status: 500 });
  // The page polls at once when the network comes back.
  await page.evaluate(() => window.dispatchEvent(new Event("online")));
  await page.getByText("Marktkompass gerade nicht erreichbar").waitFor();
  expect(await page.getByText("Käuferanteil 10 min").isVisible()).toBe(true);
});
