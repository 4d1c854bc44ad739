import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { accountState, LOCAL } from "./order-ticket";
import type { Terminal } from "./terminal";
import { watchButtons } from "./watch-buttons";

const WIDTHS = [1180, 1366, 1480, 1920];

interface Happening {
  name: string;
  /** Where the buttons stand still, of what the user himself changes. */
  within?: string;
  happen(terminal: Terminal): Promise<unknown>;
}

const TOOLBAR = "[role=toolbar]";
const press = (role: "button" | "radio" | "tab", name: string) => ({
  happen: ({ page }: Terminal) => page.getByRole(role, { name }).first().dispatchEvent("click"),
});
const choose = (name: string, label: string) => ({
  happen: async ({ page }: Terminal) => {
    const choice = page.getByRole("combobox", { name });
    // A narrow chart has it in a menu, and its header no room for it to change.
    if (await choice.isVisible()) await choice.selectOption({ label });
  },
});

async function turn(terminal: Terminal, state: string): Promise<void> {
  terminal.world.accounts.setState(LOCAL.id, state);
  await expect.poll(() => accountState(terminal)).toBe(state);
}

/** Elsewhere, until so many are held. */
async function hold(terminal: Terminal, count: number): Promise<void> {
  const { accounts } = terminal.world;
  const place = { connection_id: LOCAL.id, symbol: "GBPUSD" };
  const trade = (order: object) => accounts.trade({ ...place, command_id: randomUUID(), action: "buy", ...order });
  const tickets = accounts.positions(LOCAL.id).map(({ ticket }) => String(ticket));
  for (const ticket of tickets.slice(count)) trade({ action: "close", ticket });
  for (let missing = count - tickets.length; missing > 0; missing--) trade({ volume: 0.01 });
  const rows = terminal.page.getByRole("row").filter({ hasText: "GBPUSD" });
  await expect.poll(() => rows.count()).toBe(count);
}

/** Each begins where the one before has ended. */
const AT_THE_BROKER: readonly Happening[] = [
  { name: "the ticket is hidden", within: TOOLBAR, ...press("tab", "KI-Coach") },
  { name: "the ticket is shown", within: TOOLBAR, ...press("tab", "Trade-Panel") },
  { name: "the panels float", within: TOOLBAR, ...press("radio", "Frei") },
  { name: "the panels are docked", within: TOOLBAR, ...press("radio", "Andocken") },
  { name: "a drawing tool is taken", ...press("button", "Horizontale Linie") },
  { name: "it is laid down", happen: ({ page }) => page.keyboard.press("Escape") },
  { name: "the account drops", happen: (terminal) => turn(terminal, "reconnecting") },
  { name: "the account returns", happen: (terminal) => turn(terminal, "connected") },
  { name: "positions are opened elsewhere", happen: (terminal) => hold(terminal, 12) },
  { name: "they are closed", happen: (terminal) => hold(terminal, 1) },
];

const AT_THE_EXCHANGE: readonly Happening[] = [
  { name: "the prices break off", happen: async ({ world }) => world.exchanges.bitget.dropSockets() },
  { name: "other candles are chosen", ...choose("Chart-Typ", "Heikin-Ashi") },
  { name: "the real ones lie over them", ...choose("Echter Preis (Overlay)", "Echte Kerzen (transparent)") },
  { name: "the first ones are chosen", ...choose("Chart-Typ", "Candlestick") },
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
  "no button that trades at the %s slides to where another has just lain",
  async (place) => {
    const desk = DESKS[place] as Desk;
    const terminal = await open(desk);
    const { page } = terminal;
    const buttons = await watchButtons(page);
    const slides: string[] = [];
    for (const width of WIDTHS) {
      // Here they may move.
      await buttons.slidesAt(() => page.setViewportSize({ width, height: 1500 }), "body");
      for (const { name, within = "body", happen } of desk.happenings)
        for (const slide of await buttons.slidesAt(() => happen(terminal), within))
          slides.push(`${width} px, ${name}: ${slide}`);
    }
    expect(slides).toEqual([]);
  },
  240_000,
);
