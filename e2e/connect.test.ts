import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { type Terminal as MetaTrader, TERMINALS } from "../standins/bridge/terminals";
import { launch } from "./harness";
import { LOCAL, REMOTE } from "./order-ticket";

const SECRET = "secret-4f1d9a";

test("a new user links accounts, gets help for each refused key, and one key press sends one order", async () => {
  const { page, shell, world, hostLog } = await launch({ connected: 0 });
  world.server.users.demo.exchanges = [];
  await page.getByRole("tab").first().waitFor();

  await shell.clickMenu("broker.connect");
  const dialog = page.getByRole("dialog");
  const press = (name: string | RegExp) => dialog.getByRole("button", { name }).click();
  const row = (text: string) => dialog.getByRole("listitem").filter({ hasText: text });
  await press("Desktop-Broker verbinden");
  await dialog.getByText("mit dem Server verbunden").waitFor();
  await press("Erneut nach Terminals suchen");
  await row("Nordwind Markets ·").getByRole("textbox").fill("Mein Konto");
  await row("Nordwind Markets ·").getByRole("button").click();
  await row("Mein Konto MT5").getByText("Verbunden").waitFor();
  await row("Hafenkontor ·").getByRole("button").click();
  await dialog.getByText("MT4-Verbindung wartet auf den EA").waitFor();
  await press("Zurück");

  await press(/^Binance/);
  const keyField = dialog.getByLabel("API-Key");
  await keyField.fill("pasted");
  await keyField.selectText();
  await keyField.click({ button: "right" });
  const popup = async () => (await shell.popup()).map(({ label }) => label);
  await expect.poll(popup).toEqual(["Ausschneiden", "Kopieren", "Einfügen", "Alles auswählen"]);
  for (const [item, left] of [
    ["Ausschneiden", ""],
    ["Einfügen", "pasted"],
  ] as const) {
    await shell.clickPopup(item);
    await expect.poll(() => keyField.inputValue()).toBe(left);
  }

  const submit = async (key: string) => {
    await dialog.getByLabel("API-Key").fill(key);
    await dialog.getByLabel("API-Secret").fill(SECRET);
    await page.keyboard.press("Enter");
  };
  for (const [key, help] of [
    ["bad-key-123", "hat die API-Zugangsdaten abgelehnt"],
    ["noright-123", "fehlt eine Berechtigung"],
  ] as const) {
    await submit(key);
    await dialog.getByText(help).waitFor();
  }
  world.server.fail("POST /api/crypto/connect", { status: 401, times: 1 });
  await submit("readonly-123");
  await dialog.getByText("melde dich zuerst").waitFor();
  await submit("readonly-123");
  await dialog.getByText("wird vorerst nur angezeigt").waitFor();
  await press("Zurück");
  await row("Binance").getByText("Verbunden").waitFor();
  await press("Schliessen");
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain(SECRET);
  expect(readFileSync(hostLog, "utf8")).not.toContain(SECRET);

  await page.locator('footer [data-tooltip="Mein Konto"]').waitFor();
  // With several accounts, the order panel asks which one to trade with.
  await page.getByRole("tabpanel").getByRole("button", { name: "Mein Konto MT5" }).click();
  await page.getByRole("button", { name: "SL anzeigen" }).waitFor();

  await page.evaluate(() => {
    const orders: unknown[] = [];
    Object.assign(window, { orders });
    addEventListener("brantel:quick-trade", (event) => orders.push((event as CustomEvent).detail));
  });
  await page.keyboard.press("Control+B");
  const orders = () => page.evaluate(() => (window as unknown as { orders: unknown[] }).orders);
  await expect.poll(orders).toEqual([{ side: "buy" }]);
  await page.waitForTimeout(500);
  expect(await orders()).toHaveLength(1);
});

test("a new user whose MetaTrader isn't started is asked to start it, and can then trade without a restart", async () => {
  const [first] = TERMINALS as [MetaTrader];
  const { page, shell, world } = await launch({
    connected: 0,
    exchanges: [],
    terminals: [{ ...first, waits: "terminal_not_running" }],
    past: ({ accounts }) => accounts.remove(REMOTE.id),
  });
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("broker.connect");
  const dialog = page.getByRole("dialog");
  for (const name of ["Desktop-Broker verbinden", "Erneut nach Terminals suchen", "Verbinden"])
    await dialog.getByRole("button", { name, exact: true }).click();
  await dialog.getByText("Terminal nicht gestartet").waitFor();
  await dialog.getByRole("button", { name: "Fertig" }).click();

  const chart = page.getByRole("tabpanel", { name: "Chart — XAUUSD" });
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  const panels = [chart, ticket, page.getByRole("tabpanel", { name: "Watchlist" })];
  const asks = `${LOCAL.name}: Starte MetaTrader und logge dich dort bei deinem Broker ein.`;
  for (const panel of panels) await panel.getByText(asks).waitFor();
  world.accounts.useProgram(LOCAL.id, { waits: undefined });
  for (const panel of panels) await panel.getByText(asks).waitFor({ state: "detached" });
  // The terminal can only find these patterns in candles.
  await chart.getByRole("button", { name: /^Formationen \([1-9]/ }).waitFor();
  await ticket.getByRole("button", { name: "SL anzeigen" }).click();
  await ticket.getByRole("button", { name: /^Kaufen/ }).click();
  await expect.poll(() => world.accounts.positions(LOCAL.id)).toMatchObject([{ symbol: "XAUUSD", type: "buy" }]);
});

test.each([
  ["on this computer", LOCAL, REMOTE],
  ["on another computer", REMOTE, LOCAL],
])(
  "if trading is off in a MetaTrader %s, the user learns where to switch it on, and can then buy",
  async (_, account, other) => {
    const english = { state: { hasSeenTour: true, locale: "en" }, version: 0 };
    const { page, world } = await launch({
      exchanges: [],
      past({ accounts }) {
        accounts.remove(other.id);
        accounts.useProgram(account.id, { isTradingOff: true });
      },
      storage: { "brantel-terminal-settings-v1": english },
    });
    const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
    const buy = ticket.getByRole("button", { name: /^Buy/ });
    const held = () => world.accounts.positions(account.id).length;
    const before = held();
    await ticket.getByRole("button", { name: "Show SL" }).click();
    await buy.click();
    await ticket.getByText(/In MetaTrader, switch on the button “Algo Trading”/).waitFor();
    expect(held()).toBe(before);
    world.accounts.useProgram(account.id, { isTradingOff: false });
    await buy.click();
    await ticket.getByText(/^Buy .* XAUUSD — /).waitFor();
    expect(held()).toBe(before + 1);
  },
);
