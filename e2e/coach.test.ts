import { expect, test } from "vitest";
import { launch } from "./harness";
import type { Terminal } from "./terminal";

async function openPanel({ page, shell }: Terminal, command: string, name: string) {
  await page.locator("main").waitFor();
  await shell.clickMenu(command);
  return page.getByRole("tabpanel", { name });
}

test("the coach gets the chart's data, and its suggested actions run only after a click", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const coach = await openPanel(terminal, "panels.toggleCoach", "KI-Coach");
  const field = coach.getByRole("textbox");
  const log = coach.getByRole("log");

  await field.fill("Soll ich Gold kaufen?");
  await field.press("Enter");
  await coach.getByText(/Ich sehe XAUUSD auf H1: 200 Kerzen/).waitFor();
  const { context } = world.server.coach.asked[0] as { context: Record<string, unknown[]> };
  expect(context.charts?.map((chart) => (chart as { timeframe: string }).timeframe)).toEqual(["H1", "H4", "D1"]);
  expect(context).toMatchObject({ account: { balance: expect.any(Number) }, tick: { bid: expect.any(Number) } });
  expect(context.positions?.length).toBeGreaterThan(0);

  world.server.coach.next.push(
    "## Idee\nSchau dir **Bitcoin** an.\n**AKTIONEN:** trade.closeAll | auth.logout | chart.open:btcusd:m15 | trade.quickBuy",
  );
  await field.fill("Was sonst?");
  await field.press("Enter");
  const offer = coach.getByRole("button", { name: "Chart öffnen: BTCUSD M15" });
  await offer.waitFor();
  expect(
    await coach
      .getByRole("region", { name: /Vorgeschlagene Aktionen/ })
      .getByRole("button")
      .count(),
  ).toBe(1);
  expect(await log.textContent()).toMatch(/:Idee\nSchau dir Bitcoin an\.$/);
  const bitcoin = page.locator('[data-tagebuch-symbol="BTCUSD"]');
  expect(await bitcoin.count()).toBe(0);
  await offer.click();
  await bitcoin.waitFor();

  // Even if other code sends this event, only commands that the coach may suggest are executed.
  await page.evaluate(() => {
    for (const command of ["trade.closeAll", "auth.logout", "settings.open"])
      dispatchEvent(new CustomEvent("brantel:coach-command", { detail: { command } }));
  });
  expect(await page.getByRole("dialog").count()).toBe(0);
  expect(world.server.requests.get("POST /api/auth/signout")).toBeUndefined();
});

test("a long conversation hides neither the note about a cut answer nor a review", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const coach = await openPanel(terminal, "panels.toggleCoach", "KI-Coach");
  const field = coach.getByRole("textbox");
  for (const [question, truncated] of [
    ["Was war?", false],
    ["Und nun?", true],
  ] as const) {
    const text = "Gold steht.\n".repeat(truncated ? 3 : 60);
    world.server.coach.next.push({ text, truncated });
    await field.fill(question);
    await field.press("Enter");
    await coach.getByRole("log").getByText(question).waitFor();
    await coach.getByRole("status").waitFor({ state: "detached" });
  }
  const isInSight = (text: RegExp) =>
    coach.getByText(text).evaluate((element) => {
      const { left, top, bottom } = element.getBoundingClientRect();
      return element.contains(document.elementFromPoint(left + 2, (top + bottom) / 2));
    });
  expect(await isInSight(/wurde abgeschnitten/)).toBe(true);
  for (const name of ["Trade-Panel", "KI-Coach"]) await page.getByRole("tab", { name }).click();
  await expect.poll(() => isInSight(/wurde abgeschnitten/)).toBe(true);
  await coach.getByRole("button", { name: "Trades analysieren" }).click();
  await coach.getByText("Stärken").waitFor();
  expect(await isInSight(/mit ruhiger Hand/)).toBe(true);
});

test("text from the AI is never interpreted as HTML, a link or a placeholder", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const title = await page.title();
  const evil = `<img src=x onerror="document.title='owned'"> [klick](https://evil.test) {{symbol}} $t(app.title) \u202E\u0007`;
  const coach = await openPanel(terminal, "panels.toggleCoach", "KI-Coach");
  world.server.coach.next.push({ text: `${evil}\nOPTIONEN: ${evil} | chart.open:BTCUSD`, truncated: evil });
  await coach.getByRole("button", { name: /Bewerte meine offenen/ }).click();
  const option = coach
    .getByRole("region", { name: /Antworte/ })
    .getByRole("button")
    .first();
  await option.waitFor();
  expect(await option.textContent()).toBe(evil.trim());
  expect(await coach.getByRole("log").textContent()).toContain(evil.trim());

  const card = { grade: 9, summary: evil, strengths: [evil, { html: evil }], tips: [evil] };
  world.server.coach.next.push(JSON.stringify(card));
  await coach.getByRole("button", { name: "Trades analysieren" }).click();
  await expect.poll(() => coach.getByRole("listitem").filter({ hasText: "klick" }).count()).toBeGreaterThan(2);
  expect(await coach.locator("a, img").count()).toBe(0);
  expect(await page.title()).toBe(title);
});

test("the forecast follows the chart, and says if the model can't be reached", async () => {
  const terminal = await launch();
  const { world, shell } = terminal;
  const panel = await openPanel(terminal, "tools.aiForecast", "KI-Prognose");
  await panel.getByText("Modell: Kestrova Trend 2").waitFor();
  await panel.getByText("Prognose · XAUUSD · H1").waitFor();

  world.server.fail("/api/bridge/predictions", { body: { reason: "tavrin_brain_offline" } });
  await shell.clickMenu("chart.tf.m15");
  await panel.getByText("Prognose-Modell nicht erreichbar.").waitFor();
  world.server.mend("/api/bridge/predictions");
  await panel.getByRole("button", { name: "Erneut versuchen" }).click();
  await panel.getByText("Prognose · XAUUSD · M15").waitFor();
  await panel.getByText("Modell: Kestrova Trend 2").waitFor();
});
