import { expect, test } from "vitest";
import { launch } from "./harness";
import type { Terminal } from "./terminal";
import { typeInto } from "./type-into";

interface Position {
  ticket: string;
  symbol: string;
  openPrice: number;
  sl: number;
  slProfit: number;
}

interface Account {
  id: string;
  name: string;
}

const DOLLARS = { id: "mt5-1", name: "Nordwind Markets" };
const EUROS = { id: "mt5-2", name: "Bergstein Invest" };

async function openTicket(terminal: Terminal) {
  const { page, world } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: "Nordwind" }).first().click();
  let shown = "XAUUSD";
  const buy = ticket.getByRole("button", { name: /^Kaufen/ });
  return {
    ticket,
    buy,
    async choose(symbol: string, account: Account) {
      await ticket.getByRole("button", { name: shown, exact: true }).click();
      const picker = page.getByRole("dialog");
      await typeInto(picker.getByRole("textbox"), symbol);
      await picker.getByRole("region", { name: account.name }).getByText(symbol, { exact: true }).first().click();
      shown = symbol;
      await expect.poll(() => ticket.getByText("(live)").count()).toBe(1);
    },
    /**
     * Buys, and closes the position again. Returns the loss at the stop twice: `said` is the amount on the button, and
     * `lost` is the broker's amount. The order's price can differ a little from the price on the button, so `lost` is
     * converted to the price on the button.
     */
    async buyAt({ id }: Account) {
      // Stop the clock, so that the price can't change between the stop, the text on the button and the order.
      world.clock.speed(0);
      await expect.poll(() => buy.innerText()).toMatch(/−\d/);
      await page.waitForTimeout(400);
      const [, price, said] = /([\d.]+)\n.*−([\d.]+)/.exec(await buy.innerText())?.map(Number) ?? [];
      await buy.click();
      const bought = () =>
        (world.accounts.positions(id) as unknown as Position[]).find(({ symbol }) => symbol === shown);
      await expect.poll(bought).toBeTruthy();
      world.clock.speed(1);
      const { ticket: number, openPrice, sl, slProfit } = bought() as Position;
      world.accounts.trade({ connection_id: id, action: "close", ticket: number, command_id: `close-${number}` });
      return { said: said as number, lost: (-slProfit * ((price as number) - sl)) / (openPrice - sl) };
    },
  };
}

// The bridge program doesn't report what a price move is worth in money. For indices and coins, the terminal must
// calculate this from earlier trades.
test.each([
  ["dollars", DOLLARS, ["XAUUSD", "XAGUSD", "UKOIL", "US30", "JP225", "USDJPY", "EURGBP"]],
  ["euros", EUROS, ["XAUUSD", "XAGUSD", "UKOIL", "DAX40", "USDJPY", "EURGBP", "BTCUSD"]],
] as const)("an account in %s loses as much at the stop as the ticket has said", async (_, account, symbols) => {
  const terminal = await launch({ connected: 2 });
  const { ticket, choose, buyAt } = await openTicket(terminal);
  const outcomes: Record<string, number> = {};
  for (const symbol of symbols) {
    await choose(symbol, account);
    // Stop the clock, because the price could reach such a near stop before the order is sent.
    terminal.world.clock.speed(0);
    await ticket.getByRole("button", { name: "SL anzeigen" }).click();
    const { said, lost } = await buyAt(account);
    outcomes[symbol] = lost / said;
  }
  for (const symbol of symbols) {
    expect(outcomes[symbol], symbol).toBeGreaterThan(0.98);
    expect(outcomes[symbol], symbol).toBeLessThan(1.02);
  }
});

test("a stop that is typed as an amount costs this amount, and a price with a thousands point is refused", async () => {
  const terminal = await launch();
  const { ticket, buy, choose, buyAt } = await openTicket(terminal);
  const stop = ticket.getByRole("textbox", { name: "Stop-Loss" });
  await ticket.getByRole("radio", { name: "Klassisch" }).click();
  await choose("XAGUSD", DOLLARS);
  await ticket.getByRole("combobox", { name: "Stop-Loss-Eingabemodus" }).selectOption({ label: "Währung $" });
  await typeInto(stop, "250");
  const { said, lost } = await buyAt(DOLLARS);
  expect([said / 250, lost / 250].map((share) => Math.round(share * 20) / 20)).toEqual([1, 1]);

  await choose("BTCUSD", DOLLARS);
  await typeInto(stop, "94.208");
  const whyNot = ticket.getByText(/94.208 liest sich als Kommazahl/);
  await whyNot.waitFor();
  await buy.click();
  // The text appears next to the field, and as the answer to the press.
  await expect.poll(() => whyNot.count()).toBe(2);
  expect(terminal.world.accounts.positions(DOLLARS.id)).toEqual([]);
});
