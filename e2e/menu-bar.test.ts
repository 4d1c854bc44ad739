import { expect, test } from "vitest";
import { launch } from "./harness";

test("the menu bar opens panels by mouse and keyboard, is translated, and only takes its own height", async () => {
  const { page } = await launch({ decorated: true });
  const terminal = page.frameLocator("iframe");
  const panel = (name: string) => terminal.getByRole("tabpanel", { name });
  const item = (name: string) => page.getByRole("menuitem", { name, exact: true });
  await terminal.getByRole("tab").first().waitFor();

  await item("Ansicht").click();
  await item("Offene Positionen").click();
  await panel("Positionen").waitFor();

  // Open the menu "Ansicht" and choose "News" with the keyboard alone, by the first letters of their names.
  for (const key of ["Alt", "a", "Enter"]) await page.keyboard.press(key);
  // The pointer still rests on this menu item, but the keyboard must start with the first item.
  await expect.poll(() => item("Offene Positionen").evaluate((element) => element.matches(":hover"))).toBe(true);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Watchlist");
  for (const key of ["n", "Enter"]) await page.keyboard.press(key);
  await panel("News").waitFor();

  const [, frame] = page.frames();
  await frame?.evaluate(() => window.terminal?.menu.rebuild({ "menu.file": "Fichier" }));
  await item("Fichier").waitFor();

  const outside = await page.evaluate(() => [
    innerWidth,
    innerHeight - (document.querySelector("#bar")?.clientHeight ?? 0),
  ]);
  expect(await frame?.evaluate(() => [innerWidth, innerHeight, parent === self])).toEqual([...outside, true]);
});
