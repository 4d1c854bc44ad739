import { expect, test } from "vitest";
import { openExchangeDesk } from "./exchange-desk";
import { typeInto } from "./type-into";

test("a long position can be opened, protected and closed in every way, and its figures are correct", async () => {
  const desk = await openExchangeDesk([]);
  const { page, world, ticket, button, order, section, pill, link, accept, drag, openDraft } = desk;
  await link({ name: "Bitget", id: "bitget", passphrase: true });
  const account = world.server.crypto.account("bitget");
  const position = () => account.positionRecords()[0];
  const size = () => position()?.size ?? 0;
  await button(/^Bitget/).click();
  await ticket.getByText("Hebel", { exact: true }).first().click();
  world.market.halt("BTCUSD", true);

  await ticket.getByRole("combobox", { name: "Hebel" }).selectOption({ label: "5×" });
  await button("Hebel setzen").click();
  await accept("Hebel-Trading");
  await ticket.getByText("Hebel auf 5× gesetzt").waitFor();
  await ticket.getByText("BTC", { exact: true }).click();
  await typeInto(ticket.getByLabel("Menge (BTC)").last(), "0.04");
  const shown = await ticket.innerText();
  await order.click();
  await expect.poll(size).toBe(0.04);
  const { liquidationPrice = 0, deductedFee = 0 } = position() ?? {};
  expect(Number(/Liq\. ca\. ([\d.]+)/.exec(shown)?.[1]) / liquidationPrice).toBeCloseTo(1, 3);
  expect(Number(/Gebühr ([\d.]+)/.exec(shown)?.[1])).toBeCloseTo(deductedFee, 1);

  await page.getByRole("button", { name: "+ SL" }).click();
  await drag("crypto-sl-tpsl-draft", 20);
  await page.getByRole("dialog").getByRole("button", { name: "Setzen", exact: true }).click();
  const stop = () => position()?.stopLoss ?? 0;
  await expect.poll(stop).toBeGreaterThan(0);
  const first = stop();
  await pill("crypto-sl-tpsl-draft").waitFor({ state: "detached" });
  await drag("crypto-sl-", -15);
  await expect.poll(stop).toBeGreaterThan(first);

  // Close a quarter with a limit order, which the market price then reaches.
  await openDraft("schliessen", (position()?.markPrice ?? 0) + 50);
  await page.getByRole("combobox", { name: "%" }).selectOption({ label: "25 %" });
  await page.getByRole("button", { name: "Setzen", exact: true }).click();
  await page.getByRole("button", { name: "Ja, ausführen" }).click();
  await pill("futures-o:").waitFor();
  world.market.move("BTCUSD", 60);
  await expect.poll(size).toBe(0.03);
  const row = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
  await row.getByText("0.03", { exact: true }).waitFor();

  // Close another quarter with an order that follows the price.
  await button("Einstellungen").click();
  const asMaker = ticket.getByLabel("auch beim Schließen");
  await asMaker.check();
  await ticket.getByText("Schliessen", { exact: true }).click();
  await button("25 %").click();
  await button("Ja, schliessen").click();
  const waiting = () => account.orders.open("futures")[0]?.price ?? 0;
  await expect.poll(waiting).toBeGreaterThan(0);
  const before = waiting();
  world.market.move("BTCUSD", -100);
  await expect.poll(waiting).toBeLessThan(before - 50);
  await page.getByText(/^1× nachgezogen/).waitFor();
  world.market.move("BTCUSD", 50);
  await expect.poll(size).toBe(0.0225);
  await page.getByText("BTCUSDT Long: 0.0075 geschlossen").waitFor();

  await ticket.getByText("Öffnen", { exact: true }).click();
  await button("Einstellungen").click();
  await asMaker.uncheck();
  await row.getByText("LONG 5x").waitFor();
  await row.getByRole("button", { name: /^Schliessen/ }).click();
  await row.getByText("100 % schliessen: 0.0225 LONG (5×) zum Marktpreis?").waitFor();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await expect.poll(() => account.futures.positions).toEqual([]);
  await section("Bitget").getByText("Keine offene Position an dieser Börse.").waitFor();
  expect(account.plans.tpslRecords()).toEqual([]);

  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:open-panel", { detail: { id: "protokoll" } })));
  const told = page.getByRole("list", { name: "Protokoll" });
  for (const line of [
    /^Long 0.04 BTCUSDT · Bitget/,
    /^SL .*verschoben auf/,
    /^Schliessen · Long 0.01 BTCUSDT/,
    /^Limit-Order nachgezogen/,
    /^vollstaendig ausgefuehrt/,
    /^Schliessen · Long 0.0225 BTCUSDT/,
  ])
    await told.getByText(line).first().waitFor();
});

test("an order appears on the chart and in the list as soon as the exchange reports it", async () => {
  const { page, terminal, world, ticket, order, button, accept, pill } = await openExchangeDesk(["bitget"]);
  const account = world.server.crypto.account("bitget");
  await button(/^Bitget/).click();
  await ticket.getByText("Hebel", { exact: true }).first().click();
  await order.waitFor();
  world.market.halt("BTCUSD", true);
  await terminal.shell.clickMenu("panels.togglePending");
  const listed = page.getByRole("tabpanel", { name: "Pending" }).getByRole("region", { name: "Futures" });
  await listed.getByText("Keine offenen Orders").waitFor();
  const price = (share: number) => ((world.market.quote("BTCUSD")?.last ?? 0) * share).toFixed(1);
  const lines = pill("futures-o:");

  // Prevent all regular polls from here on, so that only the exchange's events can update the page.
  await page.evaluate(() => {
    const start = window.setTimeout;
    window.setTimeout = ((run: () => void, ms = 0) => (ms > 3000 ? 0 : start(run, ms))) as typeof setTimeout;
    dispatchEvent(new Event("online"));
  });
  await ticket.getByText("Limit", { exact: true }).click();
  await ticket.getByText("BTC", { exact: true }).click();
  await typeInto(ticket.getByLabel("Menge (BTC)").last(), "0.01");
  await typeInto(ticket.getByLabel("Limit-Preis"), price(0.999));
  await order.click();
  await accept("Hebel-Trading");
  await lines.waitFor();
  await listed.getByRole("row").filter({ hasText: "BTCUSDT" }).waitFor();

  // This order comes from another device.
  const other = { market: "futures", symbol: "BTCUSDT", side: "long", action: "open", leverage_acknowledged: true };
  account.order({ ...other, orderType: "limit", size: "0.02", price: price(0.998) }, "other");
  await expect.poll(() => lines.count()).toBe(2);
  await expect.poll(() => listed.getByRole("row").filter({ hasText: "BTCUSDT" }).count()).toBe(2);
  for (const { orderId } of account.orders.open("futures")) account.orders.cancel(orderId);
  await expect.poll(() => lines.count()).toBe(0);
  await listed.getByText("Keine offenen Orders").waitFor();
});

test("coins are bought, offered at a price that is dragged, and sold", async () => {
  const { page, world, ticket, order, button, drag, pill } = await openExchangeDesk(["bitget"]);
  const account = world.server.crypto.account("bitget");
  const coins = () => account.assets().find(({ coin }) => coin === "BTC")?.available ?? 0;
  await button(/^Bitget/).click();
  await order.waitFor();
  world.market.halt("BTCUSD", true);
  await typeInto(ticket.getByLabel("Betrag (USDT)").last(), "1000");
  await order.click();
  await expect.poll(coins).toBeGreaterThan(0);

  await ticket.getByText("Verkaufen", { exact: true }).click();
  await ticket.getByText("Limit", { exact: true }).click();
  await ticket.getByText("BTC", { exact: true }).click();
  await typeInto(ticket.getByLabel("Menge (BTC)").last(), "0.004");
  const price = world.market.quote("BTCUSD")?.last ?? 0;
  await typeInto(ticket.getByLabel("Limit-Preis"), (price + 300).toFixed(1));
  await order.click();
  const offers = () => account.orders.open("spot");
  await expect.poll(offers).toMatchObject([{ size: 0.004, side: "sell" }]);
  const first = offers()[0]?.price ?? 0;
  await drag(`spot-${offers()[0]?.orderId}`, -15);
  await page.getByRole("alertdialog").getByRole("button", { name: "Ja" }).click();
  await expect.poll(() => offers()[0]?.price ?? 0).toBeGreaterThan(first);
  expect(offers()).toMatchObject([{ size: 0.004 }]);
  // The offered coins no longer count as available, so the sale doesn't change the available coins.
  const left = coins();
  world.market.move("BTCUSD", 3000);
  await expect.poll(offers).toEqual([]);
  expect(coins()).toBe(left);
  expect(account.spot.coins.get("BTC")).toBe(left);

  // The fee was paid in coins, so a tiny rest remains that can't be sold.
  await pill("spot-average").waitFor();
  await ticket.getByText("Market", { exact: true }).click();
  await button(/^Guthaben/).click();
  await order.click();
  await pill("spot-average").waitFor({ state: "detached" });
  expect(coins()).toBeGreaterThan(0);

  // The smallest possible purchase has a line, too.
  await ticket.getByText("Kaufen", { exact: true }).click();
  await ticket.getByText("USD", { exact: true }).click();
  await typeInto(ticket.getByLabel("Betrag (USDT)").last(), "5");
  await order.click();
  await pill("spot-average").waitFor();
});

test("at an untested exchange, the first order and the first close ask the user once each", async () => {
  const { world, ticket, order, button, accept, link, section } = await openExchangeDesk([]);
  await link({ name: "Mexc", id: "mexc" });
  const account = world.server.crypto.account("mexc");
  await button(/^Mexc/).click();
  await ticket.getByText("Hebel", { exact: true }).first().click();
  await ticket.getByText("BTC", { exact: true }).click();
  await typeInto(ticket.getByLabel("Menge (BTC)").last(), "0.01");
  await order.click();
  await accept("Ungetestete Börse");
  await accept("Hebel-Trading");
  await expect.poll(() => account.futures.positions).toMatchObject([{ size: 0.01 }]);

  const row = section("Mexc").getByRole("row").filter({ hasText: "BTCUSDT" });
  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await accept("Ungetestete Börse");
  await expect.poll(() => account.futures.positions).toMatchObject([{ size: 0.005 }]);
  await row.getByText("0.005", { exact: true }).waitFor();
  await row.getByRole("button", { name: /^Schliessen/ }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await expect.poll(() => account.futures.positions).toEqual([]);
});

test("after a reload during a maker run, the page still shows the run and can stop it", async () => {
  const { page, world, section } = await openExchangeDesk(["bitget"], { closesAsMaker: true });
  const account = world.server.crypto.account("bitget");
  const order = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };
  world.market.halt("BTCUSD", true);
  account.order({ ...order, action: "open", orderType: "market", size: "0.01" }, "before");
  const row = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await row.getByText(/läuft · Order bei [\d,.]+/).waitFor();
  const waiting = () => account.orders.open("futures").map(({ size }) => size);
  expect(waiting()).toEqual([0.005]);

  await page.reload();
  await page.getByText(/^Order liegt bei/).waitFor();
  expect(waiting()).toEqual([0.005]);
  await page.getByRole("button", { name: "Abbrechen", exact: true }).first().click();
  await page.getByText("BTCUSDT Long: NICHT geschlossen").waitFor();
  expect(waiting()).toEqual([]);
  expect(account.futures.positions).toMatchObject([{ size: 0.01 }]);
});
