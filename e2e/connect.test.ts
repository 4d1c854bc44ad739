import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { launch } from "./harness";

const SECRET = "secret-4f1d9a";

test("a new user links accounts, gets help for each refused key, and one key press sends one order", async () => {
  const { page, shell, world, hostLog } = await launch({ connected: 0 });
  world.server.users.demo.exchanges = [];
  await page.getByRole("tab").first().waitFor();

  await shell.clickMenu("broker.connect");
  const dialog = page.getByRole("dialog");
  const press = (name: string | RegExp) => dialog.getByRole("button", { name }).click();
  const row = (text: string) => dialog.getByRole("listitem").filter({ hasText: text });
  await press("Desktop-Broker verbinden");
  await dialog.getByText("mit dem Server verbunden").waitFor();
  await press("Erneut nach Terminals suchen");
  await row("Nordwind Markets ·").getByRole("textbox").fill("Mein Konto");
  await row("Nordwind Markets ·").getByRole("button").click();
  await row("Mein Konto MT5").getByText("Verbunden").waitFor();
  await row("Hafenkontor ·").getByRole("button").click();
  await dialog.getByText("MT4-Verbindung wartet auf den EA").waitFor();
  await press("Zurück");

  await press(/^Binance/);
  const keyField = dialog.getByLabel("API-Key");
  await keyField.fill("pasted");
  await keyField.selectText();
  await keyField.click({ button: "right" });
  const popup = async () => (await shell.popup()).map(({ label }) => label);
  await expect.poll(popup).toEqual(["Ausschneiden", "Kopieren", "Einfügen", "Alles auswählen"]);
  for (const [item, left] of [
    ["Ausschneiden", ""],
    ["Einfügen", "pasted"],
  ] as const) {
    await shell.clickPopup(item);
    await expect.poll(() => keyField.inputValue()).toBe(left);
  }

  const submit = async (key: string) => {
    await dialog.getByLabel("API-Key").fill(key);
    await dialog.getByLabel("API-Secret").fill(SECRET);
    await page.keyboard.press("Enter");
  };
  for (const [key, help] of [
    ["bad-key-123", "hat die API-Zugangsdaten abgelehnt"],
    ["noright-123", "fehlt eine Berechtigung"],
  ] as const) {
    await submit(key);
    await dialog.getByText(help).waitFor();
  }
  world.server.fail("POST /api/crypto/connect", { status: 401, times: 1 });
  await submit("readonly-123");
  await dialog.getByText("melde dich zuerst").waitFor();
  await submit("readonly-123");
  await dialog.getByText("wird vorerst nur angezeigt").waitFor();
  await press("Zurück");
  await row("Binance").getByText("Verbunden").waitFor();
  await press("Schliessen");
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain(SECRET);
  expect(readFileSync(hostLog, "utf8")).not.toContain(SECRET);

  await page.locator('footer [data-tooltip="Mein Konto"]').waitFor();
  // With several accounts, the order panel asks which one to trade with.
  await page.getByRole("tabpanel").getByRole("button", { name: "Mein Konto MT5" }).click();
  await page.getByRole("button", { name: "SL anzeigen" }).waitFor();

  await page.evaluate(() => {
    const orders: unknown[] = [];
    Object.assign(window, { orders });
    addEventListener("brantel:quick-trade", (event) => orders.push((event as CustomEvent).detail));
  });
  await page.keyboard.press("Control+B");
  const orders = () => page.evaluate(() => (window as unknown as { orders: unknown[] }).orders);
  await expect.poll(orders).toEqual([{ side: "buy" }]);
  await page.waitForTimeout(500);
  expect(await orders()).toHaveLength(1);
});
