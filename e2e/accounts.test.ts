import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { type Terminal as MetaTrader, TERMINALS } from "../standins/bridge/terminals";
import { launch } from "./harness";
import { signIn } from "./sign-in";
import type { Terminal } from "./terminal";
import { typeInto } from "./type-into";

const STATUS_POLL = 5_000;
const KEY_RETRY = 45_000;

test("the status bar shows the correct state while key, server, bridge and prices fail and recover", async () => {
  const terminal = await launch({ signedIn: false, now: Date.now(), connected: 2 });
  const { world } = terminal;
  const { server, bridges } = world;
  const bar = terminal.page.getByRole("contentinfo");
  const shown = () => expect.poll(() => bar.innerText());
  await shown().toContain("Nicht angemeldet");

  server.fail("/api/bridge/keys/issue", { status: 500 });
  server.relay.offline = true;
  await signIn(terminal);
  await shown().toContain("Verbindungsschlüssel: Serverfehler.");
  await terminal.passTime(STATUS_POLL);
  await shown().toContain("Noch kein Broker verbunden");
  server.mend();
  server.relay.offline = false;
  await terminal.passTime(KEY_RETRY);
  await expect.poll(bridges.isServerConnected).toBe(true);
  await terminal.passTime(STATUS_POLL);
  await shown().toMatch(/^Verbunden\n/);
  await shown().not.toContain("Verbindungsschlüssel");

  server.fail("/api/bridge/status", { status: 500 });
  await terminal.passTime(STATUS_POLL);
  await shown().toContain("Verbindungs-Server nicht erreichbar");
  server.mend();
  bridges.faults.serverUnreachable = true;
  server.relay.offline = true;
  await terminal.passTime(STATUS_POLL);
  await shown().toContain("Verbindung unterbrochen");
  bridges.faults.serverUnreachable = false;
  server.relay.offline = false;
  await terminal.passTime(STATUS_POLL);
  await shown().toMatch(/^Verbunden\n/);

  await shown().toContain("Kurse: Kurse werden aktualisiert (3)");
  server.fail("/api/bridge/data", { body: { connected: true, connections: withStillPrices(terminal) } });
  await shown().toContain("Kurse: Kurse werden nicht aktualisiert (3)");
  server.fail("/api/bridge/data", { status: 500 });
  await shown().toContain("Kurse: Kursfrische noch unbestätigt (3)");
  server.mend();
  await shown().toContain("Kurse: Kurse werden aktualisiert (3)");
});

test("each account is listed once, and the search finds the last of 9,000 symbols", async () => {
  const { page, world } = await launch({ connected: 2 });
  const bar = page.getByRole("contentinfo");
  await expect.poll(() => bar.innerText()).toContain("(3)");
  await bar.getByRole("button", { name: "MT5" }).click();
  const accounts = page.getByRole("menuitemradio").or(page.getByRole("menuitemcheckbox"));
  expect(await accounts.allInnerTexts()).toEqual([
    "Nordwind Markets · MT5",
    "Bergstein Invest · MT5",
    "Südlicht Trading · Büro-PC · MT5",
    "Bitget · Hauptkonto · CRYPTO",
  ]);
  await accounts.getByText("Bergstein").click();
  await expect.poll(() => bar.innerText()).toContain("25'000.00");

  await page.keyboard.press("Control+l");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("tab", { name: "Bergstein Invest (9000)", selected: true }).waitFor();
  await typeInto(dialog.getByRole("textbox"), "share");
  await dialog.getByText("SH0011.X").waitFor();
  expect(await dialog.getByRole("button", { name: "Öffnen" }).count()).toBeLessThan(60);
  const last = world.accounts.symbols("mt5-2").at(-1);
  await dialog.getByRole("textbox").selectText();
  await page.keyboard.type(last?.description ?? "");
  await dialog.getByText(`${last?.name}`).dblclick();
  await page.getByRole("tabpanel", { name: `Chart — ${last?.name}` }).waitFor();
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByText("Bergstein Invest").waitFor();
  await ticket.getByText("Klassisch", { exact: true }).click();
  // The least lot of a share is larger than the ticket's first size.
  await ticket.getByText("Mindestens 1 Lot.").waitFor();
  await typeInto(ticket.getByRole("textbox", { name: "Lot-Grösse" }), "1");
  await expect.poll(() => ticket.getByRole("button", { name: /^Kaufen/ }).isEnabled()).toBe(true);
});

test.each([
  ["asks for the account", {}, "Über welche Verbindung"],
  ["keeps the broker that the user trades Bitcoin with", { trade: { BTCUSD: "mt5-1" } }, "Nordwind Markets"],
])(
  "an exchange that is chosen while the chart shows gold opens Bitcoin, and the ticket %s",
  async (_, answers, shown) => {
    const storage = { ...KNOWS_TERMINAL, "brantel-trade-wahl-v1": { ...answers } };
    const { page } = await launch({ storage });
    const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
    const choose = (account: string) => chooseInStatusBar(page, account);
    await choose("Bitget");
    await page.getByRole("tab", { name: "Chart — BTCUSD" }).waitFor();
    await ticket.getByRole("heading", { name: shown }).waitFor();
    // The way back to the broker stays open.
    await choose("Nordwind");
    await ticket.getByRole("heading", { name: "Nordwind Markets" }).waitFor();
  },
);

test("the ticket follows the account that is chosen in the status bar, even if the symbol had another one", async () => {
  const { page } = await launch({ connected: 3, storage: KNOWS_TERMINAL });
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await page.getByRole("tabpanel", { name: "Watchlist" }).getByText("EURUSD").click();
  await ticket.getByRole("heading", { name: "Nordwind Markets" }).waitFor();
  // Hafenkontor's name for EURUSD is EURUSD.m.
  for (const account of ["Bergstein Invest", "Hafenkontor", "Nordwind Markets", "Hafenkontor"]) {
    await chooseInStatusBar(page, account);
    await ticket.getByRole("heading", { name: account }).waitFor();
  }
});

async function chooseInStatusBar(page: Page, account: string): Promise<void> {
  await page
    .getByRole("contentinfo")
    .getByRole("button", { name: /MT\d|CRYPTO/ })
    .click();
  await page.getByRole("menu").getByText(account).click();
}

test("two long account names that differ at the end can be told apart, also in a small window", async () => {
  const [first] = TERMINALS as [MetaTrader];
  const account = (number: number): MetaTrader => {
    const name = `Internationale Handelsgesellschaft für Devisen, Konto ${number}`;
    const terms = { ...first.terms, deposit: 1_234_567_890 };
    return { ...first, name, path: `C:\\${name}\\terminal64.exe`, terms };
  };
  const { page, shell } = await launch({ terminals: [account(1), account(2)], connected: 2, exchanges: [] });
  await page.setViewportSize({ width: 1024, height: 600 });
  await page.locator("main").waitFor();
  await shell.clickMenu("layout.reset.daytrader");
  await shell.clickMenu("density.xxl");
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: /Konto 2/ }).click();
  const bar = page.getByRole("contentinfo");
  for (const name of [ticket.getByText(/Konto 2$/), bar.getByText(/Konto 2 MT5$/)])
    await expect.poll(() => name.last().evaluate((end) => end.scrollWidth <= end.clientWidth)).toBe(true);
  const box = await bar.getByRole("button", { name: /MT5/ }).boundingBox();
  expect(box && box.x + box.width).toBeLessThanOrEqual(1024);

  await page.setViewportSize({ width: 1480, height: 900 });
  await shell.clickMenu("density.normal");
  await page.getByText("Hier traden").click();
  // In a small chart, the mark of the traded account has less room than the end of the name needs.
  await page.getByText("Frei", { exact: true }).click();
  const mark = page.getByRole("region", { name: /^Chart/ }).getByText(/Konto \d$/);
  const isInMark = (end: Element) =>
    end.getBoundingClientRect().right <= (end.closest("[data-tone]")?.getBoundingClientRect().right ?? 0);
  await expect.poll(() => mark.last().evaluate(isInMark)).toBe(true);
});

test("a symbol list that is too long doesn't delay the ticket, and the search says that it is incomplete", async () => {
  const terminal = await launch({ connected: 2 });
  const { symbols } = terminal.world.accounts;
  vi.spyOn(terminal.world.accounts, "symbols").mockImplementation((id) => {
    const all = symbols(id);
    return id === "mt5-2" ? Array(5).fill(all).flat() : all;
  });
  await terminal.restart();
  const { page } = terminal;
  await page.getByText(/^Immer Nordwind Markets/).click();
  expect(readFileSync(terminal.hostLog, "utf8")).not.toContain("RPC timeout");
  await page.keyboard.press("Control+l");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("tab", { name: "Bergstein Invest (9)" }).click();
  await dialog.getByRole("textbox").fill("share 4711");
  await dialog.getByText("Liste unvollständig.").waitFor();
});

test("at the start, each account's symbols are read only once, even if several panels need them", async () => {
  const terminal = await launch({ connected: 3 });
  // Each start opens a new window, so read the current page each time.
  const page = () => terminal.page;
  const read = vi.spyOn(terminal.world.accounts, "symbols");
  await terminal.restart();
  await page().getByRole("button", { name: "XAUUSD" }).first().waitFor();
  await page().keyboard.press("Control+l");
  const dialog = page().getByRole("dialog");
  for (const name of [/^Nordwind Markets \(\d+\)$/, /^Bergstein Invest \(9000\)$/, /^Hafenkontor \(\d+\)$/])
    await dialog.getByRole("tab", { name }).click();
  expect(read.mock.calls.flat().sort()).toEqual(["mt4-3", "mt5-1", "mt5-2"]);
});

/** Returns what the server reports about the accounts if their prices haven't changed for five minutes. */
function withStillPrices({ world }: Terminal): unknown[] {
  const still = { zustand: "still", alterS: 300 };
  return world.accounts.serverConnections({ local: true }).map((connection) => {
    const check = connection.kursfrischeServer as { symbole: object[] };
    const symbole = check.symbole.map((symbol) => ({ ...symbol, ...still }));
    return { ...connection, kursfrischeServer: { ...check, ...still, symbole } };
  });
}
