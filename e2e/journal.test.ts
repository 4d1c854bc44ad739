import { expect, test } from "vitest";
import { launch } from "./harness";
import { LOCAL, REMOTE } from "./order-ticket";
import type { Terminal } from "./terminal";

const trade = ({ world }: Terminal, action: "buy" | "close", more: object) =>
  world.accounts.trade({ connection_id: LOCAL.id, action, command_id: crypto.randomUUID(), ...more } as never);

test("a position that was just closed appears in the journal, with its pictures and notes", async () => {
  const terminal = await launch();
  const { page, world, shell } = terminal;
  await terminal.usable();
  const { pictures: taken, notes } = world.server.journal();
  const earlier = taken.length;
  const pictures = () => taken.slice(earlier).map(({ symbol, ereignis }) => `${symbol} ${ereignis}`);
  await page.locator('[data-tagebuch-symbol="XAUUSD"] canvas').first().waitFor();
  // Wait until the terminal shows this position, because positions in an account's first list don't count as opened.
  // There is no picture of this position, because no chart shows EURUSD.
  trade(terminal, "buy", { symbol: "EURUSD", volume: 0.37 });
  await shell.clickMenu("panels.togglePositions");
  await page.getByRole("row").filter({ hasText: "EURUSD" }).filter({ hasText: "0.37" }).waitFor();
  const { ticket } = trade(terminal, "buy", { symbol: "XAUUSD", volume: 0.1 });
  await expect.poll(pictures).toEqual(["XAUUSD offen"]);
  trade(terminal, "close", { ticket });
  await expect.poll(pictures).toEqual(["XAUUSD offen", "XAUUSD geschlossen"]);

  await shell.clickMenu("panels.toggleTagebuch");
  const journal = page.getByRole("tabpanel", { name: "Tagebuch" });
  const row = journal.getByRole("row").filter({ hasText: "Schluss" });
  await journal.getByRole("button", { name: "Jetzt nachladen" }).click();
  await row.waitFor();
  await row.getByRole("button", { name: "Öffnen" }).click();
  await expect
    .poll(() => journal.getByRole("img").evaluate((image) => (image as HTMLImageElement).naturalWidth))
    .toBeGreaterThan(100);
  await page.keyboard.press("Escape");

  await row.getByRole("button", { name: /Notiz zu dieser Position/ }).click();
  const editor = page.getByRole("dialog");
  await editor.getByPlaceholder(/Was war der Plan/).fill("Zu früh raus");
  await editor.getByPlaceholder(/Tags/).fill("geduld");
  await editor.getByRole("button", { name: "Speichern" }).click();
  await row.getByText("Zu früh raus").waitFor();
  // Who opens the note again continues it: the cursor stands after the text.
  await row.getByRole("button", { name: /Notiz zu dieser Position/ }).click();
  await page.keyboard.type(", wie immer");
  await editor.getByRole("button", { name: "Speichern" }).click();
  await row.getByText("Zu früh raus, wie immer").waitFor();
  await journal.getByRole("textbox").fill("xau #geduld");
  await expect.poll(() => journal.getByRole("row").count()).toBe(2);
  expect(notes.at(-1)).toMatchObject({ kontoId: LOCAL.id, tags: ["long", "geduld"] });
});

test("'close all' closes each position once, and names an account that fails after the question", async () => {
  const terminal = await launch();
  const { page, world, shell } = terminal;
  await terminal.usable();
  for (const symbol of ["EURUSD", "XAUUSD"]) trade(terminal, "buy", { symbol, volume: 0.1 });
  const closed = () =>
    world.accounts.deals(LOCAL.id, 1).filter(({ entry, time }) => entry === 1 && time > world.clock.now() / 1000 - 120);
  const before = closed().length;
  await shell.clickMenu("trade.closeAll");
  const question = page.getByRole("alertdialog");
  await question.getByText(/Du schliesst damit 4 offene/).waitFor();
  expect(world.accounts.positions(LOCAL.id)).toHaveLength(2);
  world.accounts.setState(REMOTE.id, "stopped");
  await question.getByRole("button", { name: "Ja, alle schliessen" }).click();
  const result = page.getByRole("alert").filter({ hasText: "2/4 geschlossen" });
  await result.getByText(/Nicht geschlossen: XAUUSD, EURUSD · .*Büro-PC: /).waitFor();
  await result.getByText(/Geschlossen: EURUSD, XAUUSD · Nordwind/).waitFor();
  expect(world.accounts.positions(LOCAL.id)).toEqual([]);
  expect(closed().length - before).toBe(2);
  world.accounts.setState(REMOTE.id, "connected");
  expect(world.accounts.positions(REMOTE.id)).toHaveLength(2);
});

test("after a reload during 'close all', all positions are reported together, and each is closed once", async () => {
  const terminal = await launch();
  const { page, world, shell } = terminal;
  await terminal.usable();
  const closed = () => world.accounts.deals(REMOTE.id, 1).filter(({ entry }) => entry === 1).length;
  const before = closed();
  const question = page.getByRole("alertdialog");
  const ask = () => shell.clickMenu("trade.closeAll");
  const close = () => question.getByRole("button", { name: "Ja, alle schliessen" }).click();
  world.server.relay.delayMs = Number.POSITIVE_INFINITY;
  await ask();
  await close();
  await page.getByText("Schliesse 2 Position(en)").waitFor();
  await page.reload();
  const result = page.getByRole("alert").filter({ hasText: "0/2 geschlossen" });
  await result.getByText(/Unklar: XAUUSD, EURUSD · .*Büro-PC: Status unbekannt/).waitFor();
  // If the outcome is unclear, the user can close all again at once, because no ticket can be closed twice.
  await ask();
  await question.getByText(/Ein früheres Schliessen läuft vielleicht noch: .*werden noch einmal/).waitFor();
  await close();
  world.server.relay.delayMs = 0;
  await page.getByText("2 Position(en) geschlossen").waitFor();
  expect([closed() - before, world.accounts.positions(REMOTE.id)]).toEqual([2, []]);
});
