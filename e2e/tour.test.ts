import { expect, test } from "vitest";
import { launch } from "./harness";

test("a new user is led through the terminal once, and again when he asks", async () => {
  const { page, shell } = await launch({ storage: {} });
  const next = page.getByRole("button", { name: /^Weiter \(/ });
  const done = page.getByRole("button", { name: "Fertig" });
  await next.waitFor();
  while (
    await next
      .or(done)
      .first()
      .textContent()
      .then((text) => text !== "Fertig")
  ) {
    const step = await next.textContent();
    await next.click();
    await expect.poll(() => next.or(done).first().textContent()).not.toBe(step);
  }
  await done.click();
  await page.getByRole("tab", { name: "KI-Coach" }).waitFor();

  await page.reload();
  await page.getByRole("tab", { name: "KI-Coach" }).waitFor();
  await page.waitForTimeout(500);
  expect(await next.count()).toBe(0);
  await shell.clickMenu("help.tour");
  await next.waitFor();
  await page.keyboard.press("Escape");
  await next.waitFor({ state: "detached" });
});
