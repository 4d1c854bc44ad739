import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { openExchangeDesk } from "./exchange-desk";
import { launch } from "./harness";
import { accountState, LOCAL, openTicket } from "./order-ticket";
import { typeInto } from "./type-into";

test("in every layout with a ticket, the stop and target are visible together with the order button", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  const { ticket, buy } = await openTicket(terminal, LOCAL);
  await page.setViewportSize({ width: 1480, height: 900 });
  await ticket.getByText("Klassisch", { exact: true }).click();
  await expect.poll(() => buy.innerText()).toMatch(/\d\.\d{5}/);
  const price = Number(/\d\.\d{5}/.exec(await buy.innerText())?.[0]);
  await typeInto(ticket.getByRole("textbox", { name: "Stop-Loss" }), (price - 0.003).toFixed(5));
  await typeInto(ticket.getByRole("textbox", { name: "Take-Profit" }), (price + 0.006).toFixed(5));
  for (const layout of ["beginner", "daytrader", "scalper", "multimon"]) {
    await shell.clickMenu(`layout.reset.${layout}`);
    const parts = [
      ticket.getByText(LOCAL.name),
      ticket.getByRole("textbox", { name: "Lot-Grösse" }),
      ticket.getByRole("textbox", { name: "Stop-Loss" }),
      ticket.getByRole("textbox", { name: "Take-Profit" }),
      ticket.getByText(/^Gewinn \+/),
      buy,
    ];
    await expect
      .poll(async () => [layout, ...(await Promise.all(parts.map(shownShare)))])
      .toEqual([layout, 1, 1, 1, 1, 1, 1]);
  }
});

test("a question about an order doesn't push the stop and target out of view", async () => {
  const terminal = await launch();
  const { page, shell, world } = terminal;
  const { ticket, buy } = await openTicket(terminal, LOCAL);
  await page.setViewportSize({ width: 1480, height: 900 });
  await ticket.getByText("Klassisch", { exact: true }).click();
  await expect.poll(() => buy.innerText()).toMatch(/\d\.\d{5}/);
  const price = Number(/\d\.\d{5}/.exec(await buy.innerText())?.[0]);
  await typeInto(ticket.getByRole("textbox", { name: "Stop-Loss" }), (price - 0.003).toFixed(5));
  await typeInto(ticket.getByRole("textbox", { name: "Take-Profit" }), (price + 0.006).toFixed(5));
  world.bridges.faults.silentMethod = "trade";
  await buy.click();
  const killed = world.bridges.programs[0];
  killed?.kill();
  await ticket.getByText(/Timeout — keine Bestätigung/).waitFor();
  // Wait for the new bridge program, because a question disappears when its account loses the connection.
  await expect.poll(() => world.bridges.programs.map(({ pid }) => pid !== killed?.pid)).toEqual([true]);
  await expect.poll(() => accountState(terminal)).toBe("connected");
  // Without the account's deals, the outcome of the order stays unclear, so the terminal has to ask.
  world.bridges.faults.silentMethod = "history_deals";
  // Within this time, the shortcut would count as the same press as the click.
  await page.waitForTimeout(1200);
  await expect.poll(() => buy.isEnabled()).toBe(true);
  await shell.clickMenu("trade.quickBuy");
  const parts = [
    ticket.getByRole("button", { name: "Trotzdem senden" }),
    ticket.getByRole("textbox", { name: "Stop-Loss" }),
    ticket.getByRole("textbox", { name: "Take-Profit" }),
    buy,
  ];
  await parts[0]?.waitFor();
  await expect.poll(() => Promise.all(parts.map(shownShare))).toEqual([1, 1, 1, 1]);
});

test("in every layout with a ticket, the amount for an exchange is visible together with its button", async () => {
  const { terminal, page, ticket, order } = await openExchangeDesk(["bitget"]);
  await ticket.getByRole("button", { name: "Bitget" }).click();
  await ticket.getByRole("radio", { name: "Hebel" }).click();
  const amount = ticket.getByRole("textbox", { name: "Einsatz / Marge (USDT)" });
  await order.getByText("Bitte einen Betrag eingeben").waitFor();
  expect(await order.isDisabled()).toBe(true);
  await typeInto(amount, "100");
  const price = ticket.getByRole("textbox", { name: "Limit-Preis" });
  await ticket.getByRole("radio", { name: "Limit" }).click();
  const parts = [ticket.getByRole("heading", { name: "Bitget" }), ticket.getByText("BTCUSD"), amount, price, order];
  for (const size of [
    { width: 1480, height: 900 },
    { width: 1024, height: 600 },
  ]) {
    await page.setViewportSize(size);
    for (const layout of ["beginner", "daytrader", "scalper", "multimon"]) {
      await terminal.shell.clickMenu(`layout.reset.${layout}`);
      await expect
        .poll(async () => [size.height, layout, ...(await Promise.all(parts.map(shownShare)))])
        .toEqual([size.height, layout, 1, 1, 1, 1, 1]);
    }
  }
});

test("with every text size, the choices in an exchange's ticket have room for their texts", async () => {
  const { terminal, page, ticket } = await openExchangeDesk(["bitget"]);
  await page.setViewportSize({ width: 1280, height: 800 });
  await ticket.getByRole("button", { name: "Bitget" }).click();
  await ticket.getByRole("radio", { name: "Verkaufen" }).waitFor();
  /** Returns the choices whose text touches their edge. */
  const narrow = () =>
    ticket.getByRole("radio").evaluateAll((choices) => {
      const text = document.createRange();
      const isNarrow = (choice: Element) => {
        text.selectNodeContents(choice);
        return text.getBoundingClientRect().width + 2 > choice.clientWidth;
      };
      return choices.filter(isNarrow).map(({ textContent }) => textContent);
    });
  for (const size of ["compact", "normal", "large", "extraLarge", "xxl"]) {
    await terminal.shell.clickMenu(`density.${size}`);
    await expect.poll(async () => [size, ...(await narrow())]).toEqual([size]);
  }
});

test("with every text size, the amount beside the trade buttons on a chart is shown in full", async () => {
  const { terminal, page, ticket } = await openExchangeDesk(["bitget"]);
  await page.setViewportSize({ width: 1280, height: 800 });
  await ticket.getByRole("button", { name: "Bitget" }).click();
  const amount = page.getByRole("textbox", { name: "Einsatz", exact: true });
  await typeInto(amount, "12500.50");
  // While the field has the focus, it shows the end of a number that is too long. Afterwards, it cuts off the end.
  await amount.blur();
  for (const size of ["compact", "normal", "large", "extraLarge", "xxl"]) {
    await terminal.shell.clickMenu(`density.${size}`);
    const missing = () => amount.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth);
    await expect.poll(async () => [size, await missing()]).toEqual([size, 0]);
  }
});

test("on a laptop, the header of an exchange's chart still shows the link group", async () => {
  const groups = { groupSymbols: { blue: "BTCUSD" } };
  const storage = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: groups, version: 0 } };
  const { page, shell } = await launch({ storage });
  await page.setViewportSize({ width: 1366, height: 900 });
  await page.locator("main").waitFor();
  await shell.clickMenu("layout.reset.scalper");
  const header = page.locator("header[data-room=all]");
  await header.getByRole("combobox", { name: /Kurs/ }).selectOption({ label: "Bitget · Hauptkonto" });
  await header.getByText(/^USDT Futures · LAST/).waitFor();
  await expect.poll(() => shownShare(header.getByRole("button", { name: /^Sync-Gruppe/ }))).toBe(1);

  // In a wide window, the header must show all its texts, even with another text size.
  await shell.clickMenu("density.compact");
  await page.setViewportSize({ width: 1920, height: 900 });
  await header.locator('> [data-fit=""]').waitFor();
});

test("in a window of any width, Quick Buy and Quick Sell name the symbol that they trade", async () => {
  const terminal = await launch();
  const { page } = terminal;
  await openTicket(terminal, LOCAL);
  const toolbar = page.getByRole("toolbar");
  const parts = [
    toolbar.getByRole("button", { name: /^Quick Buy: EURUSD/ }).getByText("EURUSD"),
    toolbar.getByRole("button", { name: /^Quick Sell: EURUSD/ }).getByText("EURUSD"),
    toolbar.getByRole("radio", { name: "Frei" }),
  ];
  for (const width of [1024, 1200, 1280]) {
    await page.setViewportSize({ width, height: 800 });
    await expect.poll(async () => [width, ...(await Promise.all(parts.map(shownShare)))]).toEqual([width, 1, 1, 1]);
  }
});

/** Returns which share of the element is visible, from 0 to 1. */
const shownShare = (part: Locator): Promise<number> =>
  part.first().evaluate(
    (element) =>
      new Promise<number>((resolve) => {
        new IntersectionObserver(([entry]) => resolve(entry?.intersectionRatio ?? 0)).observe(element);
      }),
  );
