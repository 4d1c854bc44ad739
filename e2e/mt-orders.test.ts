import { expect, test } from "vitest";
import { launch } from "./harness";
import type { Terminal } from "./terminal";

const LOCAL = { id: "mt5-1", name: "Nordwind Markets MT5" };
const REMOTE = { id: "mt5-remote", name: "Büro-PC" };

interface Position {
  symbol: string;
  type: string;
  volume: number;
  slProfit: number;
  tpProfit: number;
}

/** The order ticket for EURUSD on one account, with the positions beside it. */
async function tradeOn(terminal: Terminal, account: typeof LOCAL) {
  const { page, world } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: "Nordwind" }).first().click();
  await ticket.getByRole("button", { name: "XAUUSD", exact: true }).click();
  const picker = page.getByRole("dialog");
  await picker.getByRole("textbox").fill("EURUSD");
  await picker.getByRole("region", { name: account.name }).getByText("EURUSD").first().click();
  await ticket.getByRole("button", { name: "SL anzeigen" }).click();
  return {
    buy: ticket.getByRole("button", { name: /^Kaufen/ }),
    row: page.getByRole("row").filter({ hasText: "EURUSD" }).filter({ hasText: "BUY" }),
    bought: () =>
      (world.accounts.positions(account.id) as unknown as Position[]).filter(
        ({ symbol, type }) => symbol === "EURUSD" && type === "buy",
      ),
  };
}

test.each([
  ["through the bridge of this machine", LOCAL, 0],
  ["through the server, to a slow machine elsewhere", REMOTE, 1500],
])("buys by risk, closes half and then the rest: %s", async (_, account, delayMs) => {
  const terminal = await launch();
  const { page, world } = terminal;
  world.server.relay.delayMs = delayMs;
  const { buy, row, bought } = await tradeOn(terminal, account);
  await buy.dblclick();
  await page.getByText(/✓ Buy \d+\.\d\d EURUSD — Ausgeführt/).waitFor();
  const balance = world.accounts.figures(account.id).balance;
  const [position] = bought();
  expect(bought()).toHaveLength(1);
  // One percent at the stop and two at the target, as far as whole steps of the lot and the spread let it.
  expect(position?.slProfit).toBeLessThan(-0.0085 * balance);
  expect(position?.slProfit).toBeGreaterThan(-0.0105 * balance);
  expect(position?.tpProfit).toBeGreaterThan(0.0165 * balance);

  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: /^Teilschluss/ }).click();
  await expect.poll(() => bought()[0]?.volume).toBeCloseTo((position?.volume ?? 0) / 2, 1);
  await expect.poll(() => row.getByRole("button", { name: "Schliessen" }).isEnabled()).toBe(true);
  await row.getByRole("button", { name: "Schliessen" }).click();
  await expect.poll(bought).toEqual([]);
  await expect.poll(() => row.count()).toBe(0);
});

test("an order whose answer is lost after it was carried out is called unknown, and is carried out once", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  world.server.fail("POST /api/bridge/order", { loseAnswer: true });
  const { buy, row, bought } = await tradeOn(terminal, REMOTE);
  await buy.click();
  await page.getByText("✗ Status unbekannt — bitte in »Positionen« prüfen (Order evtl. ausgeführt).").waitFor();
  await row.waitFor();
  // The network layer itself may send a request anew on a fresh connection: its key keeps it one order.
  expect(bought()).toHaveLength(1);
});

test("a bridge that dies in the middle of an order leaves it unconfirmed, not failed", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { buy, bought } = await tradeOn(terminal, LOCAL);
  world.bridges.faults.loseAnswerOf = "trade";
  await buy.click();
  await expect.poll(bought).toHaveLength(1);
  world.bridges.programs[0]?.kill();
  await page.getByText("Timeout — keine Bestätigung, bitte Position prüfen").waitFor();
  // The next bridge starts, and the order isn't sent to it once more.
  await expect.poll(() => world.bridges.programs.length).toBe(1);
  await buy.waitFor();
  expect(bought()).toHaveLength(1);
});
