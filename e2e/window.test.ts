import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { launch } from "./harness";

const OUTSIDE = "https://elsewhere.test/page";

test("the window stays with the terminal whatever a page tries", async () => {
  const { page, shell } = await launch();
  const folder = mkdtempSync(join(tmpdir(), "kestrova-dropped-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "dropped.html"), "<title>dropped</title>");
  const own = page.url();

  await page.evaluate((address) => void window.open(address), OUTSIDE);
  await expect.poll(shell.opened).toEqual([OUTSIDE]);
  const dropped = pathToFileURL(join(folder, "dropped.html")).href;
  for (const address of [OUTSIDE, "http://elsewhere.test/", dropped]) {
    const refused = page.waitForEvent("requestfailed", (request) => request.url() === address);
    await page.evaluate((target) => void location.assign(target), address);
    await refused;
  }
  expect(await shell.opened()).toEqual([OUTSIDE, OUTSIDE]);

  await expect.poll(() => page.context().pages().length).toBe(1);
  expect(await page.evaluate(() => [location.href, document.title])).toEqual([own, "Kestrova Terminal"]);
});

test("a menu command comes by its keys, unless the page uses them itself", async () => {
  const { page, shell } = await launch();
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(window, { heard });
    window.terminal?.menu.onCommand(({ id }) => heard.push(id));
  });
  const heard = () => page.evaluate(() => (window as unknown as { heard: string[] }).heard);

  await page.keyboard.press("Control+6");
  await page.keyboard.press("Control+Shift+S");
  await expect.poll(heard).toEqual(["chart.tf.h4", "workspace.saveAs"]);
  await page.evaluate(() => addEventListener("keydown", (event) => event.preventDefault(), true));
  await page.keyboard.press("Control+5");
  await shell.clickMenu("help.tour");
  await expect.poll(heard).toEqual(["chart.tf.h4", "workspace.saveAs", "help.tour"]);
});
