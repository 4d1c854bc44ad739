import type { Locator } from "playwright-core";
import { expect } from "vitest";
import type { Terminal } from "./terminal";
import { typeInto } from "./type-into";

export const LOCAL = { id: "mt5-1", name: "Nordwind Markets" };
export const REMOTE = { id: "mt5-remote", name: "Büro-PC" };

interface Position {
  symbol: string;
  type: string;
  volume: number;
  sl: number;
  tp: number;
  slProfit: number;
  tpProfit: number;
}

/** Opens the order ticket for a symbol of one account, in a layout that also shows the positions. */
export async function openTicket(terminal: Terminal, account: typeof LOCAL, symbol = "EURUSD") {
  const { page, world } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: "Nordwind" }).first().click();
  await ticket.getByRole("button", { name: "XAUUSD", exact: true }).click();
  const picker = page.getByRole("dialog");
  await typeInto(picker.getByRole("textbox"), symbol);
  await picker.getByRole("region", { name: account.name }).getByText(symbol).first().click();
  return {
    ticket,
    showStops: ticket.getByRole("button", { name: "SL anzeigen" }),
    buy: ticket.getByRole("button", { name: /^Kaufen/ }),
    row: page.getByRole("row").filter({ hasText: symbol }).filter({ hasText: "BUY" }),
    bought: () =>
      (world.accounts.positions(account.id) as unknown as Position[]).filter(
        (held) => held.symbol === symbol && held.type === "buy",
      ),
  };
}

/** Drags the label of a stop or target on the chart by `dy` pixels. */
export async function drag(terminal: Terminal, label: Locator, dy: number): Promise<void> {
  const { mouse } = terminal.page;
  const { x, y } = await placeAtRest(terminal, label);
  await mouse.move(x, y);
  await mouse.down();
  await mouse.move(x, y + dy, { steps: 4 });
  await mouse.up();
}

/** Drags the label with a finger. */
export async function swipe(terminal: Terminal, label: Locator, [dx, dy]: [number, number]): Promise<void> {
  const { x, y } = await placeAtRest(terminal, label);
  await touch(
    terminal,
    Array.from({ length: 11 }, (_, step) => ({ x: x + (dx * step) / 10, y: y + (dy * step) / 10 })),
  );
}

/** Puts a finger on the window at the first place, moves the finger to each of the others, and lifts the finger. */
export async function touch({ page }: Terminal, places: readonly { x: number; y: number }[]): Promise<void> {
  const session = await page.context().newCDPSession(page);
  for (const [index, place] of places.entries())
    await session.send("Input.dispatchTouchEvent", {
      type: index === 0 ? "touchStart" : "touchMove",
      touchPoints: [place],
    });
  await session.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
}

/** Returns a place on the label, in px within the window. */
async function placeAtRest({ page }: Terminal, label: Locator): Promise<{ x: number; y: number }> {
  let box = await label.boundingBox();
  // Wait until the label stands still, as a user does. The price scale may still change to make room for the label.
  const hasMoved = async () => {
    const last = JSON.stringify(box);
    await page.waitForTimeout(350);
    box = await label.boundingBox();
    return last !== JSON.stringify(box);
  };
  await expect.poll(hasMoved).toBe(false);
  if (!box) throw new Error("The level isn't on the chart");
  return { x: box.x + box.width / 3, y: box.y + box.height / 2 };
}

/** Returns the state of the account on this computer, as the page sees it. */
export const accountState = ({ page }: Terminal) =>
  page.evaluate(async (id) => {
    const status = await window.terminal?.bridge.getStatus();
    return status?.connections?.find((connection) => connection.id === id)?.state;
  }, LOCAL.id);
