import { expect, test } from "vitest";
import { launch } from "./harness";
import type { Terminal } from "./terminal";

const MINUTE = 60_000;

/** Returns the countdown in the toolbar, and not the one in the pop-up, which contains the same words. */
const countdownOf = ({ page }: Terminal) => page.locator("[role=toolbar] [data-status]").first();

/** Makes the page poll at once, as it does when the network comes back. */
const lookAgain = ({ page }: Terminal) => page.evaluate(() => dispatchEvent(new Event("online")));

async function openPanel({ page, shell }: Terminal, command: string, name: string) {
  await page.locator("main").waitFor();
  await shell.clickMenu(command);
  return page.getByRole("tabpanel", { name });
}

test("the terminal counts down to an event, then shows its figure and the market's reaction", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const at = world.clock.now() + 12 * MINUTE;
  const figures = { expected: "0.3%", previous: "0.2%", actual: "0.6%", figureAfterMs: 20_000 };
  world.server.calendar.plan({ title: "Core CPI m/m", at, markets: ["XAUUSD"], ...figures }, { XAUUSD: -40 });

  await terminal.usable();
  await lookAgain(terminal);
  const countdown = countdownOf(terminal);
  await expect.poll(() => countdown.textContent()).toContain("US Core CPI m/m");
  expect(await countdown.textContent()).toMatch(/in 1\d Min/);
  // The event takes place even if the calendar can't be reached, so the countdown must go on.
  world.server.fail("/api/market/ereignisse", { drop: true });
  await lookAgain(terminal);
  await countdown.getByRole("note", { name: /^Kalender vor \d+ \w+ gelesen$/ }).waitFor();
  expect(await countdown.textContent()).toMatch(/in 1\d Min/);
  world.server.mend("/api/market/ereignisse");
  await lookAgain(terminal);
  await expect.poll(() => countdown.getByRole("note").count()).toBe(0);
  const calendar = await openPanel(terminal, "tools.calendar", "Kalender");
  const event = calendar.getByRole("listitem").filter({ hasText: "Core CPI m/m" }).last();
  await expect.poll(() => event.textContent()).toMatch(/in 1\d Min/);
  const gold = page
    .getByRole("row", { name: /^XAUUSD/ })
    .getByRole("gridcell")
    .nth(1);
  const priceOfGold = async () => Number((await gold.textContent())?.replaceAll(",", ""));
  await expect.poll(priceOfGold).toBeGreaterThan(0);
  const before = await priceOfGold();

  await terminal.passTime(at + 5000 - world.clock.now());
  await expect.poll(() => countdown.textContent()).toContain("Kein Ist-Wert geliefert");
  await terminal.passTime(20_000);
  await lookAgain(terminal);
  await expect.poll(() => countdown.textContent()).toContain("0.6% (höher als erwartet)");
  await countdown.getByRole("button", { name: "aufklappen" }).click();
  const details = page.getByRole("alert", { name: /Wirtschafts-Nachricht/ });
  await expect.poll(() => details.textContent()).toMatch(/Erste Reaktion:.*XAUUSD −1\.\d\d % gefallen/);
  expect(await details.textContent()).toContain("Amtliche Zahl");
  await expect.poll(() => event.textContent()).toContain("Tatsächlich: 0.6%");
  await expect.poll(priceOfGold).toBeLessThan(before - 25);

  await details.getByRole("button", { name: "Ausblenden" }).click();
  await expect.poll(() => countdown.count()).toBe(0);
});

test("text from a news source is never interpreted as HTML, a link or a placeholder", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const at = world.clock.now() + 10 * MINUTE;
  const title = `<img src=x onerror="document.title='owned'"> <a href="https://evil.test">klick</a> {{time}} $t(app.title) \u202E`;
  const odd = { quelleUrl: "javascript:document.title='owned'", quelleLizenz: title, maerkte: [title, "XAUUSD"] };
  world.server.calendar.plan({ title, at, expected: title, odd });
  const published = new Date(world.clock.now() - MINUTE).toISOString();
  world.server.calendar.news.push({
    schicht: "news",
    eventId: "böse",
    zeitUtc: published,
    zeitGenau: true,
    titel: title,
    land: null,
    maerkte: [title],
    wirkung: "hoch",
    sourcePublishedAtUtc: published,
    receivedAtUtc: published,
    quelle: "Marktticker",
    quelleUrl: odd.quelleUrl,
    quelleLizenz: title,
    verifizierung: "unbestaetigt",
    version: 1,
  });
  const windowTitle = await page.title();
  for (const [command, name] of [
    ["tools.calendar", "Kalender"],
    ["tools.news", "News"],
  ] as const) {
    const panel = await openPanel(terminal, command, name);
    const entry = panel.getByRole("listitem").filter({ hasText: "klick" }).first();
    await entry.getByText("Details").click();
    await entry.getByText(odd.quelleUrl).waitFor();
    expect(await entry.textContent()).toContain(title);
    expect(await panel.locator("a, img").count()).toBe(0);
  }
  expect(await page.title()).toBe(windowTitle);
});

test("if the calendar or the news can't be loaded, the panel says why and when it tries again", async () => {
  const terminal = await launch();
  const { world } = terminal;
  const route = "/api/market/ereignisse";
  await terminal.usable();
  world.server.fail(route, { drop: true });
  await lookAgain(terminal);
  const countdown = countdownOf(terminal);
  await expect.poll(() => countdown.textContent()).toContain("Termin-Warnung nicht aktiv");
  const calendar = await openPanel(terminal, "tools.calendar", "Kalender");
  await expect.poll(() => calendar.textContent()).toMatch(/nicht erreichbar.*Nächster Versuch um/);
  world.server.mend(route);
  await countdown.getByRole("button", { name: "Erneut versuchen" }).click();
  await expect.poll(() => countdown.count()).toBe(0);

  world.server.fail(route, { status: 401, body: { error: "unauthorized" } });
  await calendar.getByRole("button", { name: "Aktualisieren" }).click();
  await expect.poll(() => calendar.textContent()).toMatch(/Anmeldung abgelaufen.*Nächster Versuch um/);
  world.server.mend(route);
  await calendar.getByRole("button", { name: "Aktualisieren" }).click();
  await calendar.getByRole("listitem").first().waitFor();

  world.server.fail(route, { status: 429, body: { error: "rate_limited", resetSeconds: 900 } });
  const news = await openPanel(terminal, "tools.news", "News");
  await expect.poll(() => news.textContent()).toMatch(/Zu viele News-Abrufe.*Nächster Versuch um \d\d:\d\d/);
  expect(await news.getByRole("button", { name: "Aktualisieren" }).isDisabled()).toBe(true);
});
