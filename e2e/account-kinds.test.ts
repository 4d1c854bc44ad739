import { expect, test, vi } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import type { AccountTerms } from "../standins/bridge/account";
import { TERMINALS } from "../standins/bridge/terminals";
import { launch } from "./harness";
import { typeInto } from "./type-into";

/** How late the account's list of positions is, in ms. */
const LATE = 1000;

/**
 * Starts the terminal with an account of this kind, a chart of the symbol and the list of positions. Each trade is made
 * outside the terminal.
 */
async function open(mode: AccountTerms["mode"], symbol: string) {
  const terminals = TERMINALS.filter(({ terms }) => terms.mode === mode);
  const groups = { groupSymbols: { blue: symbol }, groupTimeframes: { blue: "M15" } };
  const storage = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: groups, version: 0 } };
  const terminal = await launch({ terminals, connected: 1, exchanges: [], storage, late: LATE });
  const { page, shell, world } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const id = world.accounts.connections()[0]?.id ?? "";
  let commands = 0;
  return {
    page,
    shell,
    world,
    row: page.getByRole("row").filter({ hasText: symbol }),
    entry: page.locator(`[data-price-line^="pos-entry-${id}"]`),
    held: () => world.accounts.positions(id),
    trade(action: "buy" | "sell", volume: number, other = symbol) {
      const command = { connection_id: id, command_id: `test-${commands++}`, action, symbol: other, volume };
      expect(world.accounts.trade(command)).toMatchObject({ success: true });
    },
  };
}

test("on MetaTrader 4, the rest of a position can be closed right after a partial close", async () => {
  const { page, shell, row, entry, held, trade } = await open("mt4", "EURUSD.m");
  const rest = entry.filter({ hasText: "Long 0.10" });
  // Let code click the buttons, because the terminal refuses a mouse press where another button was before.
  const press = (name: string | RegExp, inside = row) => inside.getByRole("button", { name }).dispatchEvent("click");
  const half = async () => {
    trade("buy", 0.2);
    await press("½");
    await row.getByRole("button", { name: /^Teilschluss/ }).waitFor();
  };
  const isClosed = async (message: RegExp) => {
    await expect.poll(held).toEqual([]);
    await page.getByText(message).last().waitFor();
    await row.waitFor({ state: "detached" });
    expect(await page.getByRole("alert").filter({ hasText: /./ }).allInnerTexts()).toEqual([]);
  };

  await half();
  await page.evaluate(closePartThenRest, "EURUSD.m");
  await isClosed(/^Buy 0.10 EURUSD.m: Position \d+ geschlossen$/);

  await half();
  await press(/^Teilschluss/);
  await press("Position schliessen", rest);
  await press("Schliessen?", rest);
  await isClosed(/^Buy 0.10 EURUSD.m: Position \d+ geschlossen$/);

  await half();
  await press(/^Teilschluss/);
  await expect.poll(held).toMatchObject([{ volume: 0.1 }]);
  await shell.clickMenu("trade.closeAll");
  await press("Ja, alle schliessen", page.getByRole("alertdialog"));
  await isClosed(/^3 Position\(en\) geschlossen/);
});

/**
 * Runs in the page. Confirms a partial close, and then closes the rest in the first moment in which the button can be
 * pressed again. A test outside the page would be too slow on a busy computer.
 */
async function closePartThenRest(symbol: string): Promise<void> {
  const button = (name: RegExp) =>
    [...document.querySelectorAll<HTMLButtonElement>("tr button, [role=row] button")].find(
      (each) =>
        each.closest("tr, [role=row]")?.textContent?.includes(symbol) &&
        name.test(each.getAttribute("aria-label") ?? each.textContent ?? ""),
    );
  const close = () => button(/^Schliessen/);
  const until = async (isSo: () => boolean) => {
    while (!isSo()) await new Promise(requestAnimationFrame);
  };
  button(/^Teilschluss/)?.click();
  await until(() => close()?.disabled !== false);
  await until(() => close()?.disabled === false);
  close()?.click();
}

test("on a netting account, a later order doesn't make a lost order look carried out", async () => {
  const { page, world, row, held, trade } = await open("netting", "GBPUSD");
  // By this position, the terminal recognises that the same account is still signed in.
  trade("buy", 0.1, "XAUUSD");
  trade("sell", 0.2);
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: /^Tannwald/ }).click();
  await ticket.getByText("Klassisch", { exact: true }).click();
  const buy = async (lots: string) => {
    await typeInto(ticket.getByRole("textbox", { name: "Lot-Grösse" }), lots);
    await ticket.getByRole("button", { name: /^Kaufen/ }).click();
  };
  await row.filter({ hasText: "SELL" }).waitFor();
  vi.spyOn(world.accounts, "trade").mockReturnValueOnce({ success: false, message: "", error: "query_timeout" });
  await buy("0.10");
  await page.getByText(/Buy 0\.10 GBPUSD .*: (Timeout|Status unbekannt)/).waitFor();
  // Two presses within 1.2 seconds count as one order.
  await page.waitForTimeout(1200);
  await buy("0.30");
  await page.getByRole("button", { name: "Trotzdem senden" }).click();
  await page.getByText("Buy 0.30 GBPUSD — Ausgeführt").waitFor();
  // The position has turned from -0.2 to +0.1 lots, which is exactly the size of the lost order.
  await row.filter({ hasText: "BUY" }).filter({ hasText: "0.10" }).waitFor();
  expect(held()).toMatchObject([{ symbol: "XAUUSD" }, { type: "buy", volume: 0.1 }]);
  await page.waitForTimeout(LATE);
  expect(await page.getByText(/wurde doch ausgeführt/).count()).toBe(0);
});
