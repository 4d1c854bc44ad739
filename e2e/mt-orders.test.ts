import { expect, test } from "vitest";
import { formatMoney } from "../page/ui/format";
import { launch } from "./harness";
import { drag, LOCAL, openTicket, REMOTE, swipe } from "./order-ticket";
import { typeInto } from "./type-into";

const STATUS_POLL = 5_000;

test.each([
  ["through the bridge on this computer", LOCAL, 0],
  ["through the server, to a slow computer elsewhere", REMOTE, 1500],
])("a user can buy with a fixed risk, drag the stop, and close in two steps: %s", async (_, account, delayMs) => {
  const terminal = await launch();
  const { page, world } = terminal;
  world.server.relay.delayMs = delayMs;
  const { buy, row, bought, showStops } = await openTicket(terminal, account);
  await showStops.click();
  await buy.dblclick();
  await page.getByText(/Buy \d+\.\d\d EURUSD — Ausgeführt/).waitFor();
  const balance = world.accounts.figures(account.id).balance;
  const [position] = bought();
  expect(bought()).toHaveLength(1);
  // The stop costs 1 % of the balance and the target brings 2 %, apart from the spread and the rounding of the lots.
  expect(position?.slProfit).toBeLessThan(-0.0085 * balance);
  expect(position?.slProfit).toBeGreaterThan(-0.0105 * balance);
  expect(position?.tpProfit).toBeGreaterThan(0.0165 * balance);

  const stop = page.locator(`[data-price-line^="pos-sl-${account.id}"]`);
  await stop.waitFor();
  await drag(terminal, stop, -8);
  await page.getByText(/^SL verschoben auf/).waitFor();
  expect(bought()[0]?.sl).toBeGreaterThan(position?.sl ?? 0);
  expect(bought()[0]?.tp).toBe(position?.tp);

  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: /^Teilschluss/ }).click();
  await expect.poll(() => bought()[0]?.volume).toBeCloseTo((position?.volume ?? 0) / 2, 1);
  await expect.poll(() => row.getByRole("button", { name: "Schliessen" }).isEnabled()).toBe(true);
  await row.getByRole("button", { name: "Schliessen" }).click();
  await expect.poll(bought).toEqual([]);
  await expect.poll(() => row.count()).toBe(0);
});

test("a finger moves a stop or target up and down, but a sideways swipe over the chart moves no stop", async () => {
  const levels = { sl: 2590, tp: 2680 };
  const order = { connection_id: LOCAL.id, command_id: "before", symbol: "XAUUSD", volume: 0.1, ...levels };
  const terminal = await launch({ past: ({ accounts }) => accounts.trade({ ...order, action: "buy" }) });
  const label = (level: string) => terminal.page.locator(`[data-price-line^="pos-${level}-${LOCAL.id}"]`);
  const held = () => terminal.world.accounts.positions(LOCAL.id).find(({ symbol }) => symbol === "XAUUSD");
  await swipe(terminal, label("sl"), [80, 12]);
  await swipe(terminal, label("tp"), [4, 24]);
  await expect.poll(() => held()?.tp).not.toBe(levels.tp);
  expect(held()?.sl).toBe(levels.sl);
});

test("lots that are typed right after a click or double click on ½ replace the suggested lots", async () => {
  const order = { connection_id: LOCAL.id, command_id: "before", action: "buy", symbol: "EURUSD", volume: 4 } as const;
  const terminal = await launch({ past: ({ accounts }) => accounts.trade(order) });
  const { row, bought } = await openTicket(terminal, LOCAL);
  await row.getByRole("button", { name: "½" }).dblclick();
  await row.getByRole("textbox").waitFor();
  await terminal.page.keyboard.type("1");
  await terminal.page.keyboard.press("Enter");
  const volumes = () => bought().map(({ volume }) => volume);
  await expect.poll(volumes).not.toEqual([4]);
  expect(volumes()).toEqual([3]);
});

test("a click beside 0.10 and 2 makes 2 lots, also the second time, and after a click on the label", async () => {
  const terminal = await launch();
  const { ticket, buy, bought } = await openTicket(terminal, LOCAL);
  await ticket.getByText("Klassisch", { exact: true }).click();
  const lots = ticket.getByRole("textbox", { name: "Lot-Grösse" });
  expect(await lots.inputValue()).toBe("0.10");
  for (const typed of ["2", "0.10", "2"]) {
    await typeInto(lots, typed);
    expect(await lots.inputValue()).toBe(typed);
  }
  await ticket.getByText("Lot-Grösse").click();
  await terminal.page.keyboard.type("3");
  await buy.click();
  await expect.poll(() => bought().map(({ volume }) => volume)).toEqual([3]);

  await ticket.getByRole("combobox", { name: "Take-Profit-Eingabemodus" }).selectOption("Chance/Risiko (R:R)");
  const ratio = ticket.getByRole("textbox", { name: "Take-Profit" });
  for (const typed of ["2:1", "3", "2"]) {
    await typeInto(ratio, typed);
    expect(await ratio.inputValue()).toBe(typed);
  }
});

test.each([
  ["NAS100", 0.25, "an account on this computer", LOCAL],
  ["NAS100", 0.25, "an account elsewhere that reports no price steps", REMOTE],
  ["BTCUSD", 0.1, "an account elsewhere that reports no price steps", REMOTE],
])("every stop for %s is a multiple of the price step %d, on %s", async (symbol, step, _, account) => {
  const terminal = await launch();
  const { page } = terminal;
  const { buy, bought, showStops } = await openTicket(terminal, account, symbol);
  await showStops.click();
  await buy.click();
  await page.getByText(new RegExp(`Buy .* ${symbol} — Ausgeführt`)).waitFor();
  const [first] = bought();
  const stop = page.locator(`[data-price-line^="pos-sl-${account.id}"]`);
  await stop.waitFor();
  // Drag away from the price, because a few pixels on this chart are more than the distance to the price.
  await drag(terminal, stop, 9);
  await page.getByText(/^SL verschoben auf/).waitFor();
  const moved = bought()[0];
  expect(moved?.sl).toBeLessThan(first?.sl ?? 0);
  for (const price of [first?.sl, first?.tp, moved?.sl]) {
    const steps = (price ?? Number.NaN) / step;
    expect(steps).toBeCloseTo(Math.round(steps), 5);
  }
});

test("if the server's account data fails, the bridge's data is used for order sizes and in all panels", async () => {
  const terminal = await launch();
  const { world } = terminal;
  const { buy, bought, showStops } = await openTicket(terminal, LOCAL);
  const balance = () => world.accounts.figures(LOCAL.id).balance;
  const showsBalance = async () => {
    const { page } = terminal;
    const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
    const shown = formatMoney(balance());
    await ticket.getByText(`Balance: ${shown}`).waitFor();
    await expect.poll(() => page.getByRole("contentinfo").innerText()).toContain(shown);
  };
  const showsPosition = async () => {
    const { page } = terminal;
    await page.getByRole("row").filter({ hasText: "EURUSD" }).filter({ hasText: "BUY" }).waitFor();
    await page.locator(`[data-price-line^="pos-sl-${LOCAL.id}"]`).waitFor();
  };
  world.server.fail("/api/bridge/data", { status: 503 });
  world.accounts.pay(LOCAL.id, -0.4 * balance());
  await showsBalance();
  const before = balance();
  await showStops.click();
  await buy.click();
  await expect.poll(() => bought().length).toBe(1);
  expect(bought()[0]?.slProfit).toBeLessThan(-0.0085 * before);
  expect(bought()[0]?.slProfit).toBeGreaterThan(-0.0105 * before);
  await showsPosition();

  // After this restart, the page has never had account data from the server.
  await terminal.restart();
  await showsBalance();
  await showsPosition();
});

test("an order whose answer is lost is reported as unclear, and is executed once", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  world.server.fail("POST /api/bridge/order", { loseAnswer: true });
  const { buy, row, bought, showStops } = await openTicket(terminal, REMOTE);
  await showStops.click();
  world.server.relay.delayMs = Number.POSITIVE_INFINITY;
  await buy.click();
  await page.getByText(/^Buy .* EURUSD .* Büro-PC: Status unbekannt — bitte in »Positionen« prüfen/).waitFor();
  world.server.relay.delayMs = 0;
  await row.waitFor();
  await page.getByText(/Buy .* EURUSD .*: wurde doch ausgeführt/).waitFor();
  // The network layer may repeat the request on a new connection. Both requests have the same key, so the order is
  // executed only once.
  expect(bought()).toHaveLength(1);
});

test("if the bridge crashes during an order, the order is reported as unconfirmed and not as failed", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { buy, bought, showStops } = await openTicket(terminal, LOCAL);
  await showStops.click();
  world.bridges.faults.loseAnswerOf = "trade";
  await buy.click();
  await expect.poll(bought).toHaveLength(1);
  world.bridges.programs[0]?.kill();
  await page.getByText(/Buy .* EURUSD · Nordwind Markets.*: Timeout — keine Bestätigung/).waitFor();
  // The next bridge program starts. The order must not be sent to it again.
  await expect.poll(() => world.bridges.programs.length).toBe(1);
  await page.getByText(/Buy .* EURUSD .*: wurde doch ausgeführt/).waitFor();
  expect(bought()).toHaveLength(1);
});

test("if the account of an open ticket disconnects, the order isn't sent to another account", async () => {
  const terminal = await launch({ now: Date.now(), connected: 2 });
  const { world, shell } = terminal;
  const { buy, ticket, bought, showStops } = await openTicket(terminal, LOCAL);
  await showStops.click();
  await expect.poll(() => buy.isEnabled()).toBe(true);
  const held = () => ["mt5-2", REMOTE.id].map((id) => world.accounts.positions(id).length);
  const before = held();
  world.accounts.setState(LOCAL.id, "stopped");
  await terminal.passTime(STATUS_POLL);
  await ticket.getByText("Über welche Verbindung willst du EURUSD handeln?").waitFor();
  await shell.clickMenu("trade.quickBuy");
  world.accounts.setState(LOCAL.id, "connected");
  await terminal.passTime(STATUS_POLL);
  await expect.poll(() => buy.isEnabled()).toBe(true);
  expect(bought()).toEqual([]);
  expect(held()).toEqual(before);
});

test("before the first price, no order is calculated or sent", async () => {
  const saturday = Date.UTC(2025, 5, 14, 12);
  const terminal = await launch({ now: saturday, alwaysOpen: false });
  const { world, shell } = terminal;
  // Disconnect the bridge from the server, because the server still knows the last price of Friday.
  world.bridges.faults.serverUnreachable = true;
  const { buy, ticket, showStops, bought } = await openTicket(terminal, LOCAL);
  await ticket.getByText("Warte auf Live-Preis …").waitFor();
  expect([await buy.isEnabled(), await showStops.isEnabled()]).toEqual([false, false]);
  await shell.clickMenu("trade.quickBuy");
  await ticket.getByText("Warte auf Live-Preis vom Broker …").waitFor();
  await terminal.setClock(saturday + 48 * 3_600_000);
  await showStops.click();
  await expect.poll(() => ticket.getByText("(live)").count()).toBe(1);
  expect(bought()).toEqual([]);
});
