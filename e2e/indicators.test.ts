import { expect, test } from "vitest";
import { launch } from "./harness";

test("indicators are added and set up by mouse or keyboard, and settings that aren't confirmed are undone", async () => {
  const { page, shell } = await launch();
  const legend = page.getByText("Indikatoren:").first().locator("..");
  const picker = page.getByRole("dialog", { name: "Indikatoren" });
  await page.locator('[data-tagebuch-symbol="XAUUSD"]').waitFor();

  await shell.clickMenu("chart.indicatorAdd");
  // The search field has the focus, so the user can go on with the keyboard alone.
  await picker.locator("input:focus").waitFor();
  await page.keyboard.type("relative strength");
  const add = picker.getByRole("button", { name: "+ Hinzufuegen" });
  await expect.poll(() => add.count()).toBe(1);
  await add.focus();
  await page.keyboard.press("Enter");
  await legend.getByText("RSI (14,close)").waitFor();

  await picker.getByRole("button", { name: "Einstellungen" }).focus();
  await page.keyboard.press("Enter");
  const settings = page.getByRole("dialog", { name: "Relative Strength Index" });
  await settings.getByLabel("Periode").fill("21");
  await legend.getByText("RSI (21,close)").waitFor();
  await page.keyboard.press("Escape");
  await legend.getByText("RSI (14,close)").waitFor();
  await picker.getByRole("button", { name: "Erklärung: Relative Strength Index" }).click();
  await page.getByText("Was zeigt er?").waitFor();
  await page.getByRole("button", { name: "Schliessen" }).last().click();
  await page.keyboard.press("Escape");
  await expect.poll(() => page.getByRole("dialog").count()).toBe(0);

  await legend.getByText("RSI (14,close)").dblclick();
  await settings.getByLabel("Periode").fill("30");
  await settings.getByRole("button", { name: "Uebernehmen" }).click();
  await legend.getByText("RSI (30,close)").waitFor();
});
