import { randomUUID } from "node:crypto";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { accountState, LOCAL } from "./order-ticket";
import type { Terminal } from "./terminal";
import { watchButtons } from "./watch-buttons";

const WIDTHS = [1180, 1366, 1480, 1920];

interface Happening {
  name: string;
  /** The part of the page where no button may move. Elsewhere, the user's own action may move buttons. */
  within?: string;
  happen(terminal: Terminal): Promise<unknown>;
}

const TOOLBAR = "[role=toolbar]";
const press = (role: "button" | "radio", name: string) => ({
  happen: ({ page }: Terminal) => page.getByRole(role, { name }).first().dispatchEvent("click"),
});
const show = (id: string) => ({
  happen: ({ page }: Terminal) =>
    page.evaluate((panel) => dispatchEvent(new CustomEvent("brantel:open-panel", { detail: { id: panel } })), id),
});
const choose = (name: string, label: string) => ({
  happen: async ({ page }: Terminal) => {
    const choice = page.getByRole("combobox", { name });
    // Skip a choice that isn't visible. A narrow chart has it in a menu, so its header wouldn't change anyway.
    if (await choice.isVisible()) await choice.selectOption({ label });
  },
});

async function turn(terminal: Terminal, state: string): Promise<void> {
  terminal.world.accounts.setState(LOCAL.id, state);
  await expect.poll(() => accountState(terminal)).toBe(state);
}

const pounds = ({ world }: Terminal) => world.accounts.positions(LOCAL.id).filter(({ symbol }) => symbol === "GBPUSD");

/** Opens or closes positions in GBPUSD outside the terminal, until there are `count` of them. */
async function hold(terminal: Terminal, count: number): Promise<void> {
  const { accounts } = terminal.world;
  const place = { connection_id: LOCAL.id, symbol: "GBPUSD" };
  const trade = (order: object) => accounts.trade({ ...place, command_id: randomUUID(), action: "buy", ...order });
  const tickets = pounds(terminal).map(({ ticket }) => String(ticket));
  for (const ticket of tickets.slice(count)) trade({ action: "close", ticket });
  for (let missing = count - tickets.length; missing > 0; missing--) trade({ volume: 0.01 });
  const rows = terminal.page.getByRole("row").filter({ hasText: "GBPUSD" }).filter({ hasText: "BUY" });
  await expect.poll(() => rows.count()).toBe(count);
}

/** Each step starts with the result of the step before. */
const AT_THE_BROKER: readonly Happening[] = [
  { name: "the ticket is hidden", within: TOOLBAR, ...show("coach") },
  { name: "the ticket is shown", within: TOOLBAR, ...show("trade") },
  { name: "the panels float", within: TOOLBAR, ...press("radio", "Frei") },
  { name: "the panels are docked", within: TOOLBAR, ...press("radio", "Andocken") },
  { name: "a drawing tool is taken", ...press("button", "Horizontale Linie") },
  { name: "the drawing tool is put away", happen: ({ page }) => page.keyboard.press("Escape") },
  { name: "the account loses its connection", happen: (terminal) => turn(terminal, "reconnecting") },
  { name: "the account is connected again", happen: (terminal) => turn(terminal, "connected") },
  { name: "positions are opened elsewhere", happen: (terminal) => hold(terminal, 12) },
  { name: "positions are closed elsewhere", happen: (terminal) => hold(terminal, 1) },
];

const AT_THE_EXCHANGE: readonly Happening[] = [
  { name: "the price stream breaks", happen: async ({ world }) => world.exchanges.bitget.dropSockets() },
  { name: "other candles are chosen", ...choose("Chart-Typ", "Heikin-Ashi") },
  { name: "real candles are shown on top", ...choose("Echter Preis (Overlay)", "Echte Kerzen (transparent)") },
  { name: "the normal candles are chosen again", ...choose("Chart-Typ", "Candlestick") },
];

interface Desk {
  connected: number;
  symbol: string;
  account: string | RegExp;
  happenings: readonly Happening[];
}

const DESKS: Record<string, Desk> = {
  broker: { connected: 1, symbol: "XAUUSD", account: LOCAL.name, happenings: AT_THE_BROKER },
  exchange: { connected: 0, symbol: "BTCUSD", account: /^Bitget/, happenings: AT_THE_EXCHANGE },
};

async function open({ connected, symbol, account }: Desk): Promise<Terminal> {
  const groups = { groupSymbols: { blue: symbol }, groupTimeframes: { blue: "M15" } };
  const storage = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: groups, version: 0 } };
  const terminal = await launch({ connected, exchanges: ["bitget"], storage });
  const { page } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: account }).first().click();
  await page.getByRole("button", { name: /^(Quick Buy: XAUUSD|Kaufen günstig)/ }).waitFor();
  if (connected) await hold(terminal, 1);
  return terminal;
}

test.each(Object.keys(DESKS))(
  "no button that trades at the %s moves to where another button was a moment ago",
  async (place) => {
    const desk = DESKS[place] as Desk;
    const terminal = await open(desk);
    const { page } = terminal;
    const buttons = await watchButtons(page);
    const slides: string[] = [];
    for (const width of WIDTHS) {
      // Buttons may move when the window gets another size.
      await buttons.slidesAt(() => page.setViewportSize({ width, height: 1500 }), "body");
      for (const { name, within = "body", happen } of desk.happenings)
        for (const slide of await buttons.slidesAt(() => happen(terminal), within))
          slides.push(`${width} px, ${name}: ${slide}`);
    }
    expect(slides).toEqual([]);
  },
  600_000,
);

/** Clicks without moving the mouse, as a user does who looks elsewhere. */
async function pressHere({ page }: Terminal): Promise<void> {
  await page.mouse.down();
  await page.mouse.up();
}

const REFUSED = "Hier stand vorher ein anderer Knopf";
const READ = 650;

test("at the broker, a click of a resting mouse only trades if the user has pointed at that button", async () => {
  const terminal = await open(DESKS.broker as Desk);
  const { page, world } = terminal;
  await page.setViewportSize({ width: 1480, height: 1500 });

  await page.getByText("Klassisch", { exact: true }).click();
  await page.getByRole("button", { name: /^Quick Buy/ }).hover();
  await show("coach").happen(terminal);
  await page.getByRole("button", { name: "Quick Buy", exact: true }).waitFor();
  await pressHere(terminal);
  await page.getByText("Trade-Panel geöffnet — Order dort bestätigen.").waitFor();
  await page.waitForTimeout(2000);
  await pressHere(terminal);
  const gold = () => world.accounts.positions(LOCAL.id).filter(({ symbol }) => symbol === "XAUUSD");
  await expect.poll(gold).toMatchObject([{ type: "buy" }]);

  // The pointer is at the right end of "SL+". The longer list gets a scroll bar, which moves the button to the left.
  await hold(terminal, 4);
  const rows = page.getByRole("row").filter({ hasText: "GBPUSD" }).filter({ hasText: "BUY" });
  const secure = rows.first().getByRole("button", { name: "SL+" });
  await secure.hover({ position: { x: ((await secure.boundingBox())?.width ?? 0) - 2, y: 8 } });
  await hold(terminal, 12);
  await pressHere(terminal);
  await page.waitForTimeout(1000);
  expect(pounds(terminal)).toHaveLength(12);

  // The row under the pointer disappears, and the row of the gold position takes its place.
  await hold(terminal, 4);
  await rows.first().getByRole("button", { name: "Schliessen" }).hover();
  const [first] = pounds(terminal);
  const close = { connection_id: LOCAL.id, command_id: randomUUID(), symbol: "GBPUSD", action: "close" } as const;
  world.accounts.trade({ ...close, ticket: String(first?.ticket) });
  await expect.poll(() => rows.count()).toBe(3);
  await pressHere(terminal);
  await page.getByText(REFUSED).waitFor();
  expect(gold()).toHaveLength(1);
  await page.waitForTimeout(READ);
  await pressHere(terminal);
  await expect.poll(gold).toEqual([]);
  expect(pounds(terminal)).toHaveLength(3);
});

test("at the exchange, a click of a resting mouse only trades if the user has pointed at that button", async () => {
  const terminal = await open(DESKS.exchange as Desk);
  const { page, world } = terminal;
  const account = world.server.crypto.account("bitget");
  const { plans } = account;
  const long = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };
  account.order({ ...long, action: "open", orderType: "market", size: "0.04" }, "open");

  // Place three stops so close together that their labels are stacked on the chart.
  const price = account.futures.positions[0]?.openPriceAvg ?? 0;
  const stop = {
    leverage_acknowledged: true,
    holdSide: "long",
    symbol: "BTCUSDT",
    planType: "loss_plan",
    size: "0.01",
  };
  const [, second, third] = [0.99, 0.9899, 0.9898].map((share) =>
    plans.placeTpsl({ ...stop, triggerPrice: (price * share).toFixed(1) }),
  );
  const isUnderHand = (button: Locator) => button.evaluate((element) => element.matches(":hover"));
  const crossOf = (id: string | undefined) => page.locator(`[data-price-line="crypto-sl-${id}"] button`);
  const isLeft = (id: string | undefined) => plans.tpslRecords("BTCUSDT").some(({ orderId }) => orderId === id);
  await crossOf(third).waitFor();
  await crossOf(second).hover();
  await pressHere(terminal);
  await page.waitForTimeout(READ);
  await pressHere(terminal);
  await expect.poll(() => isLeft(second)).toBe(false);
  // The labels below move up.
  await expect.poll(() => isUnderHand(crossOf(third))).toBe(true);
  await page.waitForTimeout(READ);
  await pressHere(terminal);
  await page.getByText(REFUSED).waitFor();
  expect(isLeft(third)).toBe(true);

  // Let the test move the chart's trading buttons, because nothing in the terminal moves them at present.
  await page.getByRole("button", { name: "Verkauf", exact: true }).hover({ position: { x: 20, y: 3 } });
  await page.getByRole("button", { name: "Verkaufen günstig" }).evaluate((button) => {
    const bar = button.closest<HTMLElement>("[data-chart-controls]");
    if (bar) bar.style.translate = "0 17px";
  });
  await page.waitForTimeout(READ);
  await pressHere(terminal);
  await page.getByText(REFUSED).waitFor();
});
