import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { launch } from "./harness";

test("starts once, lives on in the tray and ends in order", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  await expect.poll(() => page.evaluate(() => window.terminal?.app.getVersion())).toBe("1.0.0");
  await expect.poll(() => page.locator("#root").innerText()).not.toBe("");

  await shell.closeWindow();
  expect(await shell.windows()).toMatchObject([{ isVisible: false }]);
  await terminal.startAgain();
  await expect.poll(shell.windows).toMatchObject([{ isVisible: true }]);

  await shell.clickTray("Beenden");
  await terminal.quit();
  expect(readFileSync(terminal.hostLog, "utf8")).toContain("Bridge gestoppt");
});
