import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { launch } from "./harness";
import { LOCAL, openTicket } from "./order-ticket";

test("a screen reader reads the outcome of an order", async () => {
  const terminal = await launch();
  const { ticket, showStops, buy } = await openTicket(terminal, LOCAL);
  await showStops.click();
  // Screen readers don't read a message that appears together with the element that announces it.
  const announced = ticket.locator("[aria-live=polite]");
  await expect.poll(() => announced.evaluateAll((all) => all.map((one) => one.checkVisibility()))).toEqual([true]);
  await buy.click();
  await announced.getByText(/^Buy .* EURUSD — Ausgeführt/).waitFor();
});

test("the name of every button that changes a position or an order says which one", async () => {
  const terminal = await launch({ exchanges: ["bitget"] });
  const { page, shell, world } = terminal;
  // The world also has positions in gold and euros at another account.
  world.accounts.trade({ connection_id: LOCAL.id, command_id: "1", action: "sell", symbol: "EURUSD", volume: 0.1 });
  const exchange = world.server.crypto.account("bitget");
  const bitcoin = { market: "futures", symbol: "BTCUSDT", action: "open", size: "0.01", leverage_acknowledged: true };
  for (const side of ["long", "short"]) exchange.order({ ...bitcoin, side, orderType: "market" }, side);
  for (const price of ["90000", "91000"])
    exchange.order({ ...bitcoin, side: "long", orderType: "limit", price }, price);
  await openTicket(terminal, LOCAL);

  const namesOf = (buttons: Locator) =>
    buttons.evaluateAll((all) =>
      all.filter((one) => one.checkVisibility()).map((one) => one.ariaLabel ?? one.textContent),
    );
  const moneyButtons = page.locator("button[data-money], [data-money] button");
  const closing = async () => (await namesOf(moneyButtons)).filter((name) => /^(Position schl|Schl)iessen/.test(name));
  // Five positions in the list, and two of them on the chart.
  await expect.poll(async () => (await closing()).length).toBe(7);
  expect(repeatedIn(await namesOf(moneyButtons))).toEqual([]);

  await shell.clickMenu("panels.togglePending");
  const cancel = page.getByRole("button", { name: "Order stornieren" });
  await expect.poll(() => cancel.count()).toBe(2);
  expect(repeatedIn(await namesOf(cancel))).toEqual([]);
});

const repeatedIn = (names: readonly string[]) => names.filter((name, at) => names.indexOf(name) !== at);

test("the menu moves the focus into the order ticket, but not to a button that could send an order", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  await terminal.usable();
  for (const mode of ["Andocken", "Frei"]) {
    await page.getByText(mode, { exact: true }).click();
    await shell.clickMenu("panels.toggleTradePanel");
    const ticket = page.getByRole("region", { name: "Trade-Panel" });
    const focused = page.locator(":focus");
    await expect.poll(() => ticket.and(focused).or(ticket.locator(focused)).count()).toBe(1);
    expect(await focused.evaluate(({ tagName }) => tagName)).not.toBe("BUTTON");
    await page.keyboard.press("Tab");
    expect(await ticket.locator("button:focus").count()).toBe(1);
  }
});
