import { expect, test } from "vitest";
import { launch } from "./harness";
import { LOCAL, openTicket } from "./order-ticket";
import { signIn } from "./sign-in";
import { typeInto } from "./type-into";

const STATUS_POLL = 5_000;
const FIREWALL = { status: 403, body: "<!doctype html><title>Access denied</title>" };
const ANNA = "anna@kestrova.test";

test("after another user has signed in to the running program, no data of the first user is visible", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  const { ticket, buy } = await openTicket(terminal, LOCAL, "XAUUSD");
  const classic = ticket.getByRole("radio", { name: "Klassisch" });
  const fields = ticket.getByRole("textbox");
  const typed = () => fields.evaluateAll((all) => all.map((field) => (field as HTMLInputElement).value));
  await classic.click();
  await fields.first().waitFor();
  const untouched = await typed();
  await typeInto(fields.nth(0), "9.9");
  await typeInto(fields.nth(1), "2500");
  await buy.click();
  await page.getByText("Nicht genug Margin").first().waitFor();
  const held = page.getByRole("region", { name: "Bitget" }).getByRole("row").filter({ hasText: "USDT" });
  await held.getByRole("button", { name: "½" }).first().click();
  await page.getByRole("button", { name: "Ausführen" }).click();
  await shell.clickMenu("panels.toggleProtokoll");
  const protocol = page.getByRole("tabpanel", { name: "Protokoll" });
  await protocol.getByText("USDT").first().waitFor();
  await shell.clickMenu("workspace.save");
  await page.getByLabel("Name des Layouts").fill("Geheim");
  await page.keyboard.press("Enter");
  await page.getByText("Geheim").waitFor();
  await page.keyboard.press("Escape");
  await shell.clickMenu("help.tour");
  await page.getByRole("button", { name: /^Weiter \(/ }).waitFor();

  await shell.clickMenu("auth.logout");
  await page.getByRole("main").getByRole("button", { name: "Anmelden" }).waitFor();
  expect(await page.locator("body").innerText()).not.toContain("XAUUSD");
  // A change while nobody is signed in must not affect the user who comes back.
  await shell.clickMenu("theme.light");
  await signIn(terminal, ANNA);
  await page.getByRole("button", { name: "Überspringen" }).click();
  await classic.click();
  await fields.first().waitFor();
  expect(await typed()).toEqual(untouched);
  const lines = await page.locator("[data-price-line]").allInnerTexts();
  expect(lines.filter((line) => line.includes("2500"))).toEqual([]);
  await shell.clickMenu("panels.toggleProtokoll");
  await protocol.waitFor();
  expect(await protocol.innerText()).not.toContain("USDT");
  await shell.clickMenu("workspace.manage");
  await page.getByRole("dialog").waitFor();
  expect(await page.locator("body").innerText()).not.toMatch(/Geheim|Nicht genug Margin/);
  await page.keyboard.press("Escape");

  await shell.clickMenu("auth.logout");
  await signIn(terminal);
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("workspace.manage");
  await page.getByText("Geheim").waitFor();
  expect(await page.evaluate(() => document.documentElement.className)).toBe("dark");
});

test.each([
  ["answers 503", { status: 503 }],
  ["is blocked by a company's firewall", FIREWALL],
  ["drops every connection", { drop: true }],
  ["accepts all requests but never answers", { hang: true }],
])("if the server %s at the start, the last user can still trade with the local account", async (_, fault) => {
  const terminal = await launch();
  await terminal.page.getByRole("tab").first().waitFor();
  terminal.world.server.fail("*", fault);
  await terminal.restart();
  const { page } = terminal;
  await page.getByText("Verbindungs-Server nicht erreichbar").waitFor();
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  const bought = () => terminal.world.accounts.positions(LOCAL.id).length;
  const before = bought();
  await ticket.getByRole("button", { name: "SL anzeigen" }).click();
  await ticket.getByRole("button", { name: /^Kaufen/ }).click();
  await expect.poll(bought).toBe(before + 1);
  terminal.world.server.mend();
  await terminal.passTime(STATUS_POLL);
  await page.getByText("Verbunden", { exact: true }).first().waitFor();
  expect(await page.getByRole("tab").count()).toBeGreaterThan(0);
});

test("after the session has expired, the user can sign in again, and the typed values are still there", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { ticket } = await openTicket(terminal, LOCAL, "XAUUSD");
  await ticket.getByRole("radio", { name: "Klassisch" }).click();
  const lots = ticket.getByRole("textbox").first();
  await typeInto(lots, "0.37");
  world.server.fail("/api/bridge/status", { status: 401 });
  await terminal.passTime(STATUS_POLL);
  const again = page.getByRole("contentinfo").getByRole("button", { name: "Neu anmelden" });
  await again.waitFor();
  const button = await again.elementHandle();
  world.server.mend();
  // The terminal also checks the session by itself, and may have removed the button already.
  await button?.evaluate((element) => (element as HTMLElement).click());
  await again.waitFor({ state: "detached" });
  await page.getByRole("contentinfo").getByText("Verbunden", { exact: true }).waitFor();
  expect(await lots.inputValue()).toBe("0.37");
});
