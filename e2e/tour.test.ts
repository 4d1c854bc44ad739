import { rmSync } from "node:fs";
import { expect, test } from "vitest";
import { launch } from "./harness";

test("a new user sees the tour once, and again on request", async () => {
  const terminal = await launch({ storage: {} });
  const { page, shell, world } = terminal;
  const next = page.getByRole("button", { name: /^Weiter \(/ });
  const done = page.getByRole("button", { name: "Fertig" });
  const pressByKey = async (button: typeof next) => {
    await expect.poll(() => button.evaluate((element) => element === document.activeElement)).toBe(true);
    await page.keyboard.press("Enter");
  };
  await next.waitFor();
  const seen: (string | null)[] = [];
  while (await next.count()) {
    const step = await next.textContent();
    seen.push(step);
    await pressByKey(next);
    await expect.poll(() => next.or(done).first().textContent()).not.toBe(step);
  }
  expect(seen).toEqual(seen.map((_, index) => `Weiter (${index + 1}/${seen.length + 1})`));
  await pressByKey(done);
  await done.waitFor({ state: "detached" });
  // The tour ends with the coach's panel, as its last step says. Tables that open later must not cover the chart.
  const panel = (name: string | RegExp) => page.getByRole("tabpanel", { name });
  await panel("KI-Coach").waitFor();
  await shell.clickMenu("panels.toggleHistory");
  await shell.clickMenu("panels.toggleCalendar");
  await panel("Kalender").waitFor();
  expect(await panel(/^Chart/).isVisible()).toBe(true);

  await page.reload();
  await page.getByRole("tab").first().waitFor();
  await page.waitForTimeout(500);
  expect(await next.count()).toBe(0);
  await shell.clickMenu("help.tour");
  await next.waitFor();
  await next.click();
  await page.getByText(/^Weiter \(2/).click();
  await page.getByText(/^Weiter \(3/).waitFor();
  // The tour asks the user to open these dialogs. They must work, and the tour must go on outside of them.
  await page.keyboard.press("Control+l");
  await page.getByRole("dialog").getByRole("button", { name: "Schliessen" }).click();
  await shell.clickMenu("broker.connect");
  await page.getByRole("dialog").getByRole("button", { name: "Desktop-Broker verbinden" }).click();
  await page.getByRole("dialog", { name: "Desktop-Broker einrichten" }).waitFor();
  await page.getByText(/^Weiter \(3/).click();
  await page.getByText(/^Weiter \(4/).waitFor();
  await page.keyboard.press("Escape");
  await page.getByText(/^Weiter \(/).waitFor({ state: "detached" });

  // On another computer, only the server's copy of the settings says that the user has seen the tour.
  const copies = () => JSON.stringify(world.server.users.all.map(({ workspaces }) => workspaces));
  await expect.poll(copies).toMatch(/hasSeenTour\W+true/);
  await terminal.quit();
  rmSync(terminal.dataFolder, { recursive: true });
  world.server.fail("GET /api/workspaces", { status: 503 });
  await terminal.start({});
  await terminal.page.getByRole("tab").first().waitFor();
  const isShown = () => terminal.page.getByRole("button", { name: /^Weiter \(/ }).isVisible();
  // Wait for the second attempt to read the settings, because the tour takes a moment to appear.
  const attempts = () => world.server.requests.get("GET /api/workspaces") ?? 0;
  const former = attempts();
  await expect.poll(attempts).toBeGreaterThan(former + 1);
  expect(await isShown()).toBe(false);
  world.server.mend();
  const settings = () => terminal.page.evaluate(() => localStorage["brantel-terminal-settings-v1"]);
  await expect.poll(settings).toMatch(/"hasSeenTour":true/);
  await terminal.page.waitForTimeout(500);
  expect(await isShown()).toBe(false);
});
