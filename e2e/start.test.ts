import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { launch } from "./harness";

test("the program runs only once, stays in the tray without its window, and quits cleanly", async () => {
  const terminal = await launch();
  const { page, shell, world } = terminal;
  await expect.poll(() => page.evaluate(() => window.terminal?.app.getVersion())).toBe("1.0.0");
  await terminal.usable();
  await shell.clickMenu("panels.toggleTagebuch");
  const readings = () => world.server.requests.get("GET /api/personal-journal/analyse") ?? 0;
  await expect.poll(readings).toBe(1);

  await shell.closeWindow();
  expect(await shell.windows()).toMatchObject([{ isVisible: false }]);
  // When the network comes back, the page loads its data again, except the data of panels that nobody can see.
  await page.evaluate(async () => {
    const answer = () => window.terminal?.api.fetch({ url: "https://kestrova.test/api/health" });
    // After this answer, the page knows that its window is hidden.
    await answer();
    dispatchEvent(new Event("online"));
    await answer();
  });
  expect(readings()).toBe(1);
  await terminal.startAgain();
  await expect.poll(shell.windows).toMatchObject([{ isVisible: true }]);
  await expect.poll(readings).toBe(2);

  await shell.clickTray("Beenden");
  await terminal.quit();
  expect(readFileSync(terminal.hostLog, "utf8")).toContain("Bridge gestoppt");
});
