import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { formatMoney } from "../page/ui/format";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { type Terminal as MetaTrader, TERMINALS } from "../standins/bridge/terminals";
import { launch } from "./harness";

const DAY = 86_400_000;
const DOLLARS = { id: "mt5-1", name: "Nordwind Markets" };
const EUROS = { id: "mt5-2", name: "Bergstein Invest" };

const signed = (amount: number) => (amount >= 0 ? "+" : "") + formatMoney(amount);
const cents = (amount: number) => Math.round(amount * 100) / 100;

/** Returns the figures of a panel by name. */
const figuresOf = (panel: Locator) =>
  panel
    .locator("dl > div")
    .evaluateAll((rows) =>
      Object.fromEntries(rows.map((row) => [row.children[0]?.textContent, row.children[1]?.textContent])),
    );

test("after days of trading, every panel shows the correct figures for two accounts and an exchange", async () => {
  // At noon, because the computer's clock is ahead. Just before midnight, its day would already be the next one.
  const terminal = await launch({ now: new Date().setHours(12, 2, 0, 0), connected: 2, exchanges: ["bitget"] });
  const { page, shell, world } = terminal;
  const { accounts } = world;
  await terminal.usable();
  let commands = 0;
  const trade = (command: Omit<Parameters<typeof accounts.trade>[0], "command_id">) => {
    const answer = accounts.trade({ ...command, command_id: `test-${commands++}` });
    expect(answer).toMatchObject({ success: true });
    return answer.ticket as string;
  };
  const exchange = () => world.server.crypto.account("bitget");
  const perpetual = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };

  const gold = trade({ connection_id: DOLLARS.id, action: "buy", symbol: "XAUUSD", volume: 0.2 });
  const euro = trade({ connection_id: EUROS.id, action: "sell", symbol: "EURUSD", volume: 0.5 });
  exchange().order({ ...perpetual, action: "open", orderType: "market", size: "0.02" }, "open");
  const sessionChecks = () => world.server.requests.get("GET /api/auth/session") ?? 0;
  const checksBefore = sessionChecks();
  await terminal.passTime(2 * DAY);
  // The server may renew the session only when it is asked for it.
  await expect.poll(sessionChecks).toBeGreaterThan(checksBefore);
  trade({ connection_id: DOLLARS.id, action: "close", ticket: gold, volume: 0.1 });
  trade({ connection_id: EUROS.id, action: "close", ticket: euro, volume: 0.2 });
  exchange().order({ ...perpetual, action: "close", orderType: "market", size: "0.01" }, "close");
  // A deposit must not count as profit.
  accounts.pay(DOLLARS.id, 500);
  world.clock.speed(0);

  await shell.clickMenu("panels.toggleAccount");
  const account = page.getByRole("tabpanel", { name: "Account" });
  const choice = account.getByLabel("Konto wählen");
  const midnight = new Date(world.clock.now()).setHours(0, 0, 0, 0) / 1000;
  for (const { id, name } of [DOLLARS, EUROS]) {
    const { balance, equity, margin, freeMargin, profit, currency } = accounts.figures(id);
    expect(equity).toBeCloseTo(balance + profit, 2);
    const today = accounts.deals(id, 2).filter(({ time, type }) => time >= midnight && type !== 2);
    const realised = today.reduce((sum, deal) => sum + deal.profit + deal.swap + deal.commission + deal.fee, 0);
    expect(today.some(({ swap }) => swap < 0)).toBe(true);
    await choice.selectOption({ label: `${name} · ${currency}` });
    await expect
      .poll(() => figuresOf(account))
      .toEqual({
        Saldo: formatMoney(balance),
        Equity: formatMoney(equity),
        Margin: formatMoney(margin),
        "Freie Margin": formatMoney(freeMargin),
        "P&L offen": signed(profit),
        "P&L heute (realisiert + offen)": signed(cents(realised + profit)),
      });
  }
  await choice.selectOption({ label: "Bitget · Hauptkonto · USDT" });
  const { equityUsdt, unrealizedPL } = exchange().figures();
  const spot = exchange()
    .assets()
    .reduce((sum, { valueUsdt }) => sum + valueUsdt, 0);
  await expect
    .poll(() => figuresOf(account))
    .toMatchObject({
      Equity: formatMoney(cents(equityUsdt + spot)),
      "P&L offen": signed(unrealizedPL),
      "Futures (Hebel)": formatMoney(equityUsdt),
    });

  await shell.clickMenu("panels.toggleHistory");
  const history = page.getByRole("tabpanel", { name: "Verlauf" });
  await history.getByLabel("Konto wählen").selectOption({ label: "Bitget · Hauptkonto" });
  await history.getByText("Börsenkonten haben hier keinen").waitFor();
  for (const { id, name } of [EUROS, DOLLARS]) {
    await history.getByLabel("Konto wählen").selectOption({ label: name });
    const deals = accounts.deals(id, 30).filter(({ type }) => type !== 2);
    const total = deals.reduce((sum, deal) => sum + deal.profit + deal.swap + deal.commission + deal.fee, 0);
    await history.getByText(`30 Tage ${signed(cents(total))} ${accounts.figures(id).currency}`).waitFor();
  }
  // Close the position outside the terminal. The history must show the new deal without a click.
  trade({ connection_id: DOLLARS.id, action: "close", ticket: gold });
  const [last] = accounts.deals(DOLLARS.id, 1).filter(({ type }) => type !== 2);
  const net = (last?.profit ?? 0) + (last?.swap ?? 0);
  await history.getByRole("row").nth(1).getByText(signed(net), { exact: true }).waitFor();
});

test("pending orders stay up to date, and an exchange's last known orders can be cancelled", async () => {
  const terminal = await launch({ exchanges: ["bitget"] });
  const { page, shell, world } = terminal;
  const { accounts, server } = world;
  await terminal.usable();
  await shell.clickMenu("panels.togglePending");
  const pending = page.getByRole("tabpanel", { name: "Pending" });
  const broker = pending.getByRole("region", { name: "Nordwind Markets" });
  await broker.getByText("Keine Pending-Orders gemeldet").waitFor();
  accounts.place("mt5-1", { symbol: "EURUSD", type: "buy_limit", volume: 0.3, price: 0.9 });
  await broker.getByRole("row").filter({ hasText: "Buy Limit" }).getByText("0.3").waitFor();

  const exchange = () => server.crypto.account("bitget");
  const futures = pending.getByRole("region", { name: "Futures" });
  await futures.getByText("Keine offenen Orders").waitFor();
  const dip = { market: "futures", symbol: "BTCUSDT", side: "long", action: "open", leverage_acknowledged: true };
  const place = (price: string) => exchange().order({ ...dip, orderType: "limit", size: "0.01", price }, price);
  const { orderId } = place("50000");
  await futures.getByText("50000").waitFor();
  exchange().orders.cancel(orderId);
  place("51000");
  await futures.getByText("51000").waitFor();
  expect(await futures.getByText("50000").count()).toBe(0);

  // No chart shows this exchange's prices, so the user must cancel its orders in the list.
  exchange().plans.placeOrder({ ...dip, orderType: "market", size: "0.01", triggerPrice: "900000" });
  for (const [price, name] of [
    ["900000", "Stop-Order löschen"],
    ["51000", "Order stornieren"],
  ] as const) {
    await futures.getByRole("row").filter({ hasText: price }).getByRole("button", { name }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Ja", exact: true }).click();
    await futures.getByText(price).waitFor({ state: "detached" });
  }
  expect([exchange().orders.open("futures"), exchange().plans.orderRecords()]).toEqual([[], []]);
  place("51000");
  await futures.getByText("51000").waitFor();

  server.fail("/api/crypto/trade/orders", { status: 503 });
  await futures.getByText(/Abruf fehlgeschlagen/).waitFor();
  const waiting = futures.getByRole("row").filter({ hasText: "51000" });
  expect(await waiting.getByRole("button", { name: "Order stornieren" }).isEnabled()).toBe(true);
  server.fail("/api/bridge/data", { status: 503 });
  await pending.getByText(/Bridge-Abruf fehlgeschlagen/).waitFor();
  expect(await broker.getByRole("row").count()).toBe(0);
  server.mend();
  await broker.getByText("Buy Limit").waitFor();
  await futures.getByText("51000").waitFor();
});

test("a note about a position is saved, and the AI trader explains its own positions", async () => {
  const terminal = await launch({ exchanges: ["bitget"] });
  const { page, shell } = terminal;
  await terminal.usable();
  await shell.clickMenu("panels.togglePositions");
  const positions = page.getByRole("tabpanel", { name: "Positionen" });
  const write = positions
    .getByRole("row")
    .filter({ hasText: "SELL" })
    .getByRole("button", { name: "Notiz zu dieser Position ins Tagebuch schreiben" });
  await write.click();
  const dialog = page.getByRole("dialog");
  await dialog.getByText("Noch keine Notiz").waitFor();
  await dialog.getByRole("textbox").first().fill("Zu früh verkauft");
  await dialog.getByRole("textbox").last().fill("plan, geduld");
  await dialog.getByRole("button", { name: "Speichern" }).click();
  await dialog.getByText("Gespeichert").waitFor();
  await page.keyboard.press("Escape");
  await write.click();
  await dialog.getByText("Zu früh verkauft #short #plan #geduld").waitFor();
  await page.keyboard.press("Escape");

  const ai = positions.getByRole("region", { name: "KI-Selbsttrading (Papier)" });
  await ai.getByRole("row").filter({ hasText: "BTCUSD" }).getByRole("button", { name: "Warum?" }).click();
  await dialog.getByText("Warum? KI Papier Short BTCUSD").waitFor();
  await dialog.getByText("Ausbruchsversuch gescheitert").first().waitFor();
  await page.keyboard.press("Escape");
  await ai.getByRole("button", { name: "BTCUSD" }).click();
  await page.getByRole("tabpanel", { name: "Chart — BTCUSD" }).waitFor();
});

test("a narrow list still shows each position's profit, and offers the other buttons in a menu", async () => {
  const terminal = await launch({ connected: 1, exchanges: ["bitget"] });
  const { page, shell, world } = terminal;
  await terminal.usable();
  const long = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };
  const exchange = world.server.crypto.account("bitget");
  exchange.order({ ...long, action: "open", orderType: "market", size: "0.02" }, "open");
  exchange.order({ ...long, symbol: "RENDERUSDT", action: "open", orderType: "market", size: "50" }, "long name");
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.togglePositions");
  const list = page.getByRole("region", { name: "Positionen" });
  await list.evaluate((frame: HTMLElement) => Object.assign(frame.style, { width: "300px", height: "400px" }));
  const gold = list.getByRole("row", { name: /XAUUSD BUY/ });
  const coin = list.getByRole("row", { name: /BTCUSDT/ });
  // Wait for the last section, because it makes the scroll bar appear.
  await list.getByRole("button", { name: "Warum?" }).first().waitFor();
  for (const row of [gold, coin]) await expect.poll(() => row.innerText()).toMatch(/[+−][\d']+\.\d\d/);
  await gold.getByRole("button", { name: "Aktionen" }).click();
  await page
    .getByRole("dialog", { name: /XAUUSD · BUY/ })
    .getByRole("button", { name: /^BE: XAUUSD/ })
    .waitFor();
  await page.keyboard.press("Escape");

  // Longer words on the buttons, as in another language, must make the column wider instead of being cut off.
  await page.addStyleTag({ content: "td button { letter-spacing: 3px }" });
  for (const width of ["300px", "600px", "1100px"]) {
    await list.evaluate((frame: HTMLElement, wanted) => Object.assign(frame.style, { width: wanted }), width);
    for (const row of [gold, coin])
      await expect
        .poll(
          () =>
            row
              .locator("td", { has: page.getByRole("button") })
              .last()
              .evaluate(cutButtons),
          { message: width },
        )
        .toEqual([]);
  }
  const symbol = list
    .getByRole("row", { name: /RENDERUSDT/ })
    .locator("td")
    .first();
  expect(await symbol.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
});

test("a loss of millions of yen is shown with its sign and all its digits, or not at all", async () => {
  const [dollars] = TERMINALS as [MetaTrader];
  const yen = { ...dollars, terms: { ...dollars.terms, currency: "JPY", deposit: 1_000_000_000 } };
  const terminal = await launch({
    terminals: [yen],
    exchanges: [],
    past({ accounts, market }) {
      const gold = { connection_id: DOLLARS.id, command_id: "gold", symbol: "XAUUSD", volume: 50 };
      expect(accounts.trade({ ...gold, action: "buy" })).toMatchObject({ success: true });
      market.move("XAUUSD", -20);
    },
  });
  const { page, shell } = terminal;
  await terminal.usable();
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.togglePositions");
  const list = page.getByRole("region", { name: "Positionen" });
  const row = list.getByRole("row", { name: /XAUUSD BUY 50/ });
  for (const width of [1000, 700, 600, 500, 400, 300]) {
    await list.evaluate((frame: HTMLElement, wanted) => Object.assign(frame.style, { width: `${wanted}px` }), width);
    await expect.poll(() => row.evaluate(cutAmounts), { message: `${width}px` }).toEqual([]);
    if (width >= 500) expect(await row.innerText()).toMatch(/−\d+'\d{3}'\d{3}\.\d\d/);
  }
  // The sums of yen and dollars must not push the header's button out of the narrow panel.
  const frame = await list.boundingBox();
  const button = await list.getByRole("button", { name: /^Sync-Gruppe/ }).boundingBox();
  expect(button && button.x + button.width).toBeLessThanOrEqual((frame?.x ?? 0) + 300);
});

/** Runs in the page. Returns the amounts of money in a row that don't fit into their cells. */
function cutAmounts(row: Element): string[] {
  return [...row.querySelectorAll("td")]
    .filter((cell) => {
      const range = document.createRange();
      range.selectNodeContents(cell);
      const text = range.getBoundingClientRect();
      const { left, right } = cell.getBoundingClientRect();
      return /^[+−][\d']+\.\d\d$/.test(cell.textContent) && (text.left < left || text.right > right);
    })
    .map((cell) => cell.textContent);
}

/** Runs in the page. Returns the buttons of a cell that are partly outside the cell or too small for their text. */
function cutButtons(cell: Element): string[] {
  const { left, right } = cell.getBoundingClientRect();
  return [...cell.querySelectorAll("button")]
    .filter((button) => {
      const place = button.getBoundingClientRect();
      return place.left < left || place.right > right || button.scrollWidth > button.clientWidth;
    })
    .map((button) => button.ariaLabel ?? button.textContent);
}

test("if a closed position makes the list move under the pointer, a click can't close another position", async () => {
  const terminal = await launch();
  const { page, shell, world } = terminal;
  await terminal.usable();
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.togglePositions");
  const list = page.getByRole("region", { name: "Positionen" });
  await list.evaluate((frame: HTMLElement) => Object.assign(frame.style, { width: "800px", height: "300px" }));
  await list.getByRole("button", { name: "Warum?" }).first().waitFor();
  const rows = list.getByRole("row").filter({ hasText: /(LONG|SHORT) \d+x/ });
  await expect.poll(() => rows.count()).toBe(3);
  await rows.last().evaluate((row) => {
    for (let place = row.parentElement; place; place = place.parentElement) place.scrollTop = place.scrollHeight;
  });
  await rows.filter({ hasText: "SOLUSDT" }).getByRole("button", { name: "½" }).hover();
  const account = world.server.crypto.account("bitget");
  // Read the size of this position, because it depends on the market price at the start.
  const size = String(account.futures.position("SOLUSDT", "long")?.size);
  const close = { market: "futures", symbol: "SOLUSDT", side: "long", action: "close", orderType: "market", size };
  account.order({ ...close, leverage_acknowledged: true }, "last");
  await expect.poll(() => rows.count()).toBe(2);
  await page.mouse.down();
  await page.mouse.up();
  // The text asks for another press, so it must name the position that this press would close.
  await page.getByText(/^½: \w+USDT.*\s+Hier stand vorher ein anderer Knopf/).waitFor();
  expect(await list.getByRole("alertdialog").count()).toBe(0);
});

test("while all MetaTrader accounts are hidden, the positions at the exchange are in view", async () => {
  const filter = { state: { versteckt: { "mt5-remote": true } }, version: 0 };
  const storage = { ...KNOWS_TERMINAL, "brantel-terminal-chart-positions-filter-v1": filter };
  const { page, shell, world } = await launch({ connected: 0, exchanges: ["bitget"], storage });
  const long = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };
  world.server.crypto.account("bitget").order({ ...long, action: "open", orderType: "market", size: "0.02" }, "open");
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.togglePositions");
  const list = page.getByRole("region", { name: "Positionen" });
  await list.getByText("1 Konto/Konten sind hier ausgeblendet").waitFor();
  await expect.poll(() => list.getByRole("row", { name: /BTCUSDT/ }).evaluate(isInView)).toBe(true);
});

test("in a list with the positions of two accounts, the keys never stop at a row behind a heading", async () => {
  const terminal = await launch({
    connected: 2,
    exchanges: [],
    past({ accounts }) {
      for (let number = 0; number < 40; number++) {
        const { id } = number % 2 ? DOLLARS : EUROS;
        accounts.trade({ connection_id: id, command_id: `${number}`, action: "buy", symbol: "EURUSD", volume: 0.1 });
      }
    },
  });
  const { page, shell } = terminal;
  await terminal.usable();
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.togglePositions");
  const list = page.getByRole("region", { name: "Positionen" });
  await list.evaluate((frame: HTMLElement) => Object.assign(frame.style, { height: "300px" }));
  const table = list.getByRole("grid", { name: "Offene Positionen" });
  await table.getByRole("row").nth(40).waitFor();
  await table.focus();
  for (const key of ["End", "Home", "End", "PageUp", "PageUp", "ArrowUp"]) {
    await page.keyboard.press(key);
    const row = page.locator(`[id="${await table.getAttribute("aria-activedescendant")}"]`);
    await expect.poll(() => row.evaluate(isInView), { message: key }).toBe(true);
  }
});

/** Runs in the page. Returns true if nothing covers the upper part of the row. */
function isInView(row: Element): boolean {
  const { x, y, width } = row.getBoundingClientRect();
  return row.contains(document.elementFromPoint(x + width / 2, y + 5));
}
