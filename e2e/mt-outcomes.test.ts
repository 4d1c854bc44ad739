import { expect, test } from "vitest";
import { launch } from "./harness";
import { accountState, LOCAL, openTicket, REMOTE } from "./order-ticket";
import type { Terminal } from "./terminal";
import { typeInto } from "./type-into";

/** Within this time in ms, the button and the shortcut count as the same press. */
const ONE_PRESS = 1200;

/** Opens the classic ticket with an order of 0.30 lots that is ready to be sent. */
async function openClassic(terminal: Terminal, account: typeof LOCAL) {
  const opened = await openTicket(terminal, account);
  const { ticket, buy } = opened;
  await ticket.getByText("Klassisch", { exact: true }).click();
  await typeInto(ticket.getByRole("textbox", { name: "Lot-Grösse" }), "0.30");
  await expect.poll(() => buy.isEnabled()).toBe(true);
  return opened;
}

/** Brings the tab with this title to the front, which hides the other panels of its group. */
const showTab = ({ page }: Terminal, title: string) => page.locator(".dv-tab", { hasText: title }).first().click();

test("an order that wasn't executed is reported as such, and until then the next order asks first", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { buy, bought, ticket } = await openClassic(terminal, LOCAL);
  world.bridges.faults.silentMethod = "trade";
  await buy.click();
  // Kill the bridge program, so that the test needn't wait for the main process's time limit.
  world.bridges.programs[0]?.kill();
  await ticket.getByText(/Buy 0\.30 EURUSD · Nordwind Markets.*: Timeout — keine Bestätigung/).waitFor();
  world.bridges.faults.silentMethod = null;
  await page.waitForTimeout(ONE_PRESS);
  // On a busy computer, the next bridge program starts late. Until then, the button may still be enabled, but the account
  // gets no order.
  await expect.poll(() => accountState(terminal)).toBe("connected");
  await expect.poll(() => buy.isEnabled()).toBe(true);
  await terminal.shell.clickMenu("trade.quickBuy");
  await ticket.getByText(/Die erste Order läuft vielleicht noch: Buy 0\.30 EURUSD/).waitFor();
  expect(bought()).toEqual([]);
  await ticket.getByText(/Buy 0\.30 EURUSD .*: wurde nicht ausgeführt/).waitFor();
  await expect.poll(() => buy.isEnabled()).toBe(true);
  await buy.click();
  await expect.poll(() => bought().length).toBe(1);
});

test("after a reload during an order, the next press asks first, and the order is executed once", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { buy, bought } = await openClassic(terminal, REMOTE);
  world.server.relay.delayMs = Number.POSITIVE_INFINITY;
  await buy.click();
  await expect.poll(() => buy.isDisabled()).toBe(true);
  await page.reload();
  await page.getByText(/Buy 0\.30 EURUSD .* Büro-PC: Status unbekannt/).waitFor();
  await expect.poll(() => buy.isEnabled()).toBe(true);
  await buy.click();
  await page.getByText(/Die erste Order läuft vielleicht noch: Buy 0\.30 EURUSD/).waitFor();
  world.server.relay.delayMs = 0;
  await page.getByText(/Buy 0\.30 EURUSD .*: wurde doch ausgeführt/).waitFor();
  expect(await page.getByRole("button", { name: "Trotzdem senden" }).count()).toBe(0);
  expect(bought()).toHaveLength(1);
});

test("another account in the same program neither confirms the first account's order nor gets its lots", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { buy, row, ticket } = await openClassic(terminal, LOCAL);
  // Wait for the account's deals, because only the deals show that another account has signed in.
  const accounts = () => page.evaluate(() => localStorage.getItem("terminal.user-mark.accounts"));
  await expect.poll(accounts).toContain('"deal"');
  world.bridges.faults.silentMethod = "trade";
  await buy.click();
  await ticket.getByText(/Buy 0\.30 EURUSD .*: Timeout — keine Bestätigung/).waitFor();
  world.accounts.signInToAnother(LOCAL.id, { symbol: "EURUSD", side: "buy", volume: 0.3 });
  world.accounts.pay(LOCAL.id, 500);
  world.bridges.faults.silentMethod = null;
  await row.waitFor();
  await expect.poll(() => ticket.getByRole("textbox", { name: "Lot-Grösse" }).inputValue()).toBe("0.10");
  await page.waitForTimeout(5000);
  expect(await page.getByText(/wurde (doch|nicht) ausgeführt/).count()).toBe(0);
  await expect.poll(() => buy.isEnabled()).toBe(true);
  await buy.click();
  await ticket.getByText(/Die erste Order läuft vielleicht noch: Buy 0\.30 EURUSD/).waitFor();
});

test("if a close fails while its panel is hidden, the message appears over the page and stays", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { buy, bought, row } = await openClassic(terminal, REMOTE);
  await buy.click();
  await row.waitFor();
  world.server.relay.delayMs = Number.POSITIVE_INFINITY;
  await row.getByRole("button", { name: "Schliessen" }).click();
  await showTab(terminal, "Verlauf");
  world.accounts.setState(REMOTE.id, "stopped");
  world.server.relay.delayMs = 0;
  const toast = page.getByRole("alert").filter({ hasText: /Schliessen · Buy 0.30 EURUSD .* Büro-PC/ });
  await toast.getByText(/Bridge nicht verbunden/).waitFor();
  await page.waitForTimeout(7000);
  expect(await toast.isVisible()).toBe(true);
  world.accounts.setState(REMOTE.id, "connected");
  expect(bought()).toHaveLength(1);
  for (const [width, name] of [1480, 1024].flatMap((each) => LAYOUTS.map((layout) => [each, layout] as const))) {
    await page.setViewportSize({ width, height: width === 1024 ? 600 : 900 });
    await page.evaluate((layout) => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: layout })), {
      name,
    });
    await page.locator("[data-price-line]").filter({ visible: true }).first().waitFor();
    // The message must not cover any button that trades.
    await expect.poll(() => page.evaluate(buttonsUnderMessages), { message: `${name} ${width}` }).toEqual([]);
  }
});

const LAYOUTS = ["beginner", "daytrader", "scalper", "multimon", "analyse"];

function buttonsUnderMessages(): string[] {
  return [...document.querySelectorAll("[data-money]")]
    .filter((button) => {
      const { left, right, top, bottom } = button.getBoundingClientRect();
      const onTop = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
      return onTop?.closest("section[aria-live]") && !button.closest("section[aria-live]");
    })
    .map(({ textContent }) => textContent ?? "");
}

test("a quick trade needs a visible ticket, and isn't sent from behind a dialog or from a text field", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  const { bought, ticket } = await openClassic(terminal, LOCAL);
  const blocked = page.getByText(/Quick-Trade: Zuerst den Dialog schliessen/);
  const gone = () => blocked.waitFor({ state: "hidden" });
  // The text field for the lots still has the focus, so the quick trade must not be sent.
  await shell.clickMenu("trade.quickBuy");
  await blocked.waitFor();
  await gone();
  await ticket.getByRole("button", { name: "EURUSD", exact: true }).click();
  await page.keyboard.press("Control+b");
  await blocked.waitFor();
  await page.keyboard.press("Escape");
  await gone();
  await showTab(terminal, "KI-Coach");
  await shell.clickMenu("trade.quickBuy");
  await page.getByText("Trade-Panel geöffnet — Order dort bestätigen.").waitFor();
  expect(bought()).toEqual([]);
  await expect.poll(() => ticket.isVisible()).toBe(true);
  await shell.clickMenu("trade.quickBuy");
  await ticket.getByText(/Buy 0\.30 EURUSD — Ausgeführt/).waitFor();
  expect(bought()).toHaveLength(1);
});

test("panels that were moved out of the dock still trade and draw with the same keys", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  const { buy, bought } = await openClassic(terminal, LOCAL);
  const pullOut = (name: string | RegExp) => page.getByRole("tab", { name }).click({ modifiers: ["Shift"] });
  await pullOut("Trade-Panel");
  await expect.poll(() => buy.isEnabled()).toBe(true);
  await shell.clickMenu("density.xxl");
  await expect.poll(() => page.evaluate(() => getComputedStyle(document.documentElement).fontSize)).toBe("17px");
  await expect.poll(() => buy.isEnabled()).toBe(true);
  // Remove the focus from the text field, because the field would take the key as text.
  await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
  await page.keyboard.press("Control+b");
  await expect.poll(() => bought().length).toBe(1);

  await pullOut(/^Chart/);
  await shell.clickMenu("chart.drawTrendline");
  const board = page.locator("[data-drawing-tool]");
  await board.first().waitFor();
  await page.getByRole("tab", { name: /^Chart/ }).focus();
  await page.keyboard.press("Escape");
  await expect.poll(() => board.count()).toBe(0);

  const chart = await page.locator("[data-tagebuch-symbol]").boundingBox();
  const pointer = { x: (chart?.x ?? 0) + 250, y: (chart?.y ?? 0) + 50 };
  await page.mouse.click(pointer.x, pointer.y, { button: "right" });
  const menu = await page.getByRole("menu").boundingBox();
  expect(Math.hypot((menu?.x ?? 0) - pointer.x, (menu?.y ?? 0) - pointer.y)).toBeLessThan(10);
});

test("a quick trade isn't sent from a covered ticket, but brings the ticket to the front", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  const { bought } = await openClassic(terminal, LOCAL);
  await page.getByText("Frei", { exact: true }).click();
  await page.getByRole("region", { name: "KI-Prognose" }).getByText("KI-Prognose").hover();
  await page.mouse.down();
  await page.getByRole("region", { name: "Trade-Panel" }).hover();
  await page.mouse.up();
  await shell.clickMenu("trade.quickBuy");
  await page.getByText("Trade-Panel geöffnet — Order dort bestätigen.").waitFor();
  expect(bought()).toEqual([]);
  await shell.clickMenu("trade.quickBuy");
  await page.getByText(/Buy 0\.30 EURUSD — Ausgeführt/).waitFor();
  expect(bought()).toHaveLength(1);
});

test("a stop that is dropped outside the prices or given up doesn't move, and a double click closes nothing", async () => {
  const terminal = await launch();
  const { page } = terminal;
  const { buy, bought, ticket } = await openClassic(terminal, LOCAL);
  const price = Number(/\d\.\d{5}/.exec(await buy.innerText())?.[0]);
  await typeInto(ticket.getByRole("textbox", { name: "Stop-Loss" }), (price - 0.003).toFixed(5));
  await buy.click();
  await expect.poll(() => bought().length).toBe(1);
  const before = bought();
  const entry = page.locator(`[data-price-line^="pos-entry-${LOCAL.id}"]`);
  const level = page.locator(`[data-price-line^="pos-sl-${LOCAL.id}"]`);
  const take = async () => {
    const box = await level.boundingBox();
    if (!box) throw new Error("The stop isn't on the chart");
    await page.mouse.move(box.x + 10, box.y + box.height / 2);
    await page.mouse.down();
  };
  await expect.poll(() => level.isVisible()).toBe(true);
  await take();
  const height = await page.evaluate(() => innerHeight);
  await page.mouse.move(300, height - 5, { steps: 5 });
  await page.mouse.up();
  await take();
  const shown = await level.innerText();
  await page.mouse.move(300, 300, { steps: 5 });
  await expect.poll(() => level.innerText()).not.toBe(shown);
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await entry.getByRole("button").dblclick();
  await page.waitForTimeout(1000);
  expect(bought().map(({ sl, volume }) => [sl, volume])).toEqual(before.map(({ sl, volume }) => [sl, volume]));
});
