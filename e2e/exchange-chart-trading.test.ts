import { expect, test } from "vitest";
import { openExchangeDesk } from "./exchange-desk";
import { typeInto } from "./type-into";

const LONG = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true } as const;

type Chart = Awaited<ReturnType<typeof openChart>>;

/** Opens a chart of Bitcoin at Bitget, whose price stands still, and enters 100 USD for the chart's orders. */
async function openChart(late = 0) {
  const desk = await openExchangeDesk(["bitget"], { late });
  const { page, world } = desk;
  world.market.halt("BTCUSD", true);
  await page
    .getByRole("button", { name: /Bitget/ })
    .first()
    .click();
  const chart = page.locator("section").filter({ has: page.locator('[data-tagebuch-symbol="BTCUSD"]') });
  const button = (name: string) => chart.getByRole("button", { name, exact: true });
  await typeInto(chart.getByPlaceholder("Einsatz"), "100");
  const price = world.market.quote("BTCUSD")?.last ?? 0;
  return {
    ...desk,
    chart,
    button,
    account: world.server.crypto.account("bitget"),
    near: (share: number) => (price * (1 + share)).toFixed(1),
    confirm: () => button("Ja, ausführen").click(),
  };
}

/** Sets a stop whose trigger the price passes during the question. The stop must not be sent. */
async function setPassedStop({ world, chart, account, near, button, confirm, openDraft }: Chart): Promise<void> {
  await openDraft("schliessen", Number(near(-0.001)));
  await button("Stop setzen").click();
  await chart.getByText(/auslösen, Ausführung/).waitFor();
  world.market.move("BTCUSD", -200);
  await confirm();
  await chart.getByText(/schon erreicht — nicht gesendet/).waitFor();
  expect(account.plans.orderRecords()).toEqual([]);
}

test("a position is opened from the chart, and closed at a price that is set on the chart", async () => {
  const { page, chart, account, pill, button, near, confirm, accept, drag } = await openChart();
  await button("Kaufen").dblclick();
  // The order panel is set to "Spot", so the question must say that the chart trades futures.
  await chart.getByText(/auf Bitget · Futures 10× eröffnen/).waitFor();
  await confirm();
  await accept("Hebel-Trading");
  await chart.getByText(/zum Marktpreis gesendet/).waitFor();
  expect(account.orders.all).toHaveLength(1);
  expect(account.futures.positions).toMatchObject([{ holdSide: "long" }]);
  expect(account.futures.positions[0]?.size).toBeCloseTo(0.0094, 3);

  const wish = { panelId: "chart-main", seite: "schliessen", preis: Number(near(0.002)) };
  await page.evaluate((detail) => dispatchEvent(new CustomEvent("brantel:chart-order", { detail })), wish);
  await drag("futures-draft", -15);
  await button("Setzen").click();
  await confirm();
  await expect
    .poll(() => account.orders.open("futures"))
    .toMatchObject([{ side: "sell", position: { action: "close", holdSide: "long" } }]);
  await pill("futures-o:").waitFor();
  await pill("futures-draft").waitFor({ state: "detached" });
});

test("an order that is partly filled during a move isn't ordered twice, and a lost answer isn't a failure", async () => {
  const { world, chart, account, near, confirm, accept, drag } = await openChart();
  const { all } = account.orders;
  const open = () => account.orders.open("futures");
  /** Waits for the message about the last move. The message about the move before differs only in the price. */
  const isTold = async () => {
    await expect.poll(() => open()[0]?.size).toBe(0.004);
    await chart.getByText(`auf ${open()[0]?.price?.toFixed(1)} verschoben`).waitFor();
  };
  account.order({ ...LONG, action: "open", orderType: "limit", size: "0.01", price: near(-0.002) }, "buy");
  world.server.crypto.faults.cause("fillBeforeCancel", 0.6);
  await drag("futures-o:", 20);
  await confirm();
  await accept("Hebel-Trading");
  await isTold();
  expect(account.futures.positions).toMatchObject([{ size: 0.006 }]);
  expect(open()).toMatchObject([{ size: 0.004 }]);

  world.server.fail("POST /api/crypto/trade/order", { status: 502, afterwards: true, times: 1 });
  await drag("futures-o:", 10);
  await confirm();
  await expect.poll(() => all.length).toBe(3);
  await isTold();
  expect(open()).toMatchObject([{ size: 0.004 }]);

  // The repeated cancel request is refused, because the order is already gone. The new order must still be placed.
  world.server.fail("DELETE /api/crypto/trade/order", { loseAnswer: true, times: 1 });
  await drag("futures-o:", 10);
  await confirm();
  await expect.poll(() => all.length).toBe(4);
  expect(open()).toMatchObject([{ size: 0.004 }]);
});

test("an exchange without a chart can be traded, and a half closed position isn't reported as closed", async () => {
  const { page, world, section, accept } = await openExchangeDesk(["mexc"]);
  world.market.halt("BTCUSD", true);
  await page.getByRole("button", { name: /Mexc/ }).first().click();
  await typeInto(page.getByPlaceholder("Einsatz").first(), "100");
  // The value of the position is shown as soon as the price is known.
  await page.getByText(/^≈ Position/).waitFor();
  const confirm = () => page.getByRole("button", { name: "Ja, ausführen" }).click();
  await page.getByRole("button", { name: "Kaufen", exact: true }).first().click();
  await confirm();
  await accept("Ungetestete Börse");
  await accept("Hebel-Trading");
  const { futures, orders } = world.server.crypto.account("mexc");
  await expect.poll(() => futures.positions[0]?.size).toBe(0.0094);

  const waiting = page.getByRole("region", { name: "Positionen und wartende Orders" });
  const price = waiting.getByRole("textbox");
  const moveTo = async (to: number) => {
    await typeInto(price, String(to));
    const change = waiting.getByRole("button", { name: "Auf diesen Preis ändern" });
    await change.waitFor();
    // A button refuses clicks just after it has appeared, because the user can't have read it.
    await page.waitForTimeout(500);
    await change.click();
  };
  await page.getByRole("button", { name: "Kauf", exact: true }).click();
  await moveTo(100_000);
  await page.getByRole("button", { name: "Setzen", exact: true }).click();
  await confirm();
  await expect.poll(() => orders.open("futures")).toMatchObject([{ price: 100_000 }]);
  await waiting.getByText(/^Kauf Limit 100000/).waitFor();
  await moveTo(99_000);
  await confirm();
  await expect.poll(() => orders.open("futures")).toMatchObject([{ price: 99_000 }]);
  await waiting.getByRole("button", { name: "Order stornieren" }).click();
  await page.getByRole("button", { name: "Ja", exact: true }).click();
  await expect.poll(() => orders.open("futures")).toEqual([]);

  world.server.crypto.faults.cause("fillShare", 0.5);
  const row = section("Mexc").getByRole("row").filter({ hasText: "BTCUSDT" });
  await row.getByRole("button", { name: /^Schliessen/ }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await page
    .getByText(/Teilweise ausgeführt: 0.0047 · nicht ausgeführt: 0.0047/)
    .first()
    .waitFor();
  expect(await page.getByText("100 % geschlossen").count()).toBe(0);

  await page.getByRole("button", { name: /^Kurse von .* zeigen$/ }).click();
  await page.getByText("Mexc liefert hier keinen Chart").waitFor({ state: "detached" });
});

test("on a small chart without candles, waiting orders don't cover the button that shows other prices", async () => {
  const { page, world } = await openExchangeDesk(["mexc"]);
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByRole("button", { name: /Mexc/ }).first().click();
  const account = world.server.crypto.account("mexc");
  for (const price of ["70000", "71000", "72000", "73000", "74000"])
    account.order({ ...LONG, action: "open", orderType: "limit", size: "0.001", price }, price);
  const waiting = page.getByRole("region", { name: "Positionen und wartende Orders" });
  await waiting.getByText(/^Kauf Limit 74000/).waitFor();
  await page.getByRole("button", { name: /^Kurse von .* zeigen$/ }).click();
});

test("while the server's lists are late, a moved order can be cancelled, and a stop waits for the right price", async () => {
  const desk = await openChart(1500);
  const { chart, account, near, button, confirm, accept, drag, pill } = desk;
  const open = () => account.orders.open("futures");
  account.order({ ...LONG, action: "open", orderType: "limit", size: "0.01", price: near(-0.002) }, "buy");
  await drag("futures-o:", 20);
  await confirm();
  await accept("Hebel-Trading");
  await chart.getByText(/verschoben/).waitFor();
  await pill("futures-o:").getByRole("button").click();
  await button("Ja").click();
  await expect.poll(open).toEqual([]);

  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "long");
  await setPassedStop(desk);
});

test("after a reload during the move of an order, the page reports that the order is gone", async () => {
  const { page, world, account, near, confirm, accept, drag } = await openChart();
  account.order({ ...LONG, action: "open", orderType: "limit", size: "0.01", price: near(-0.002) }, "buy");
  world.server.fail("POST /api/crypto/trade/order", { hang: true });
  await drag("futures-o:", 20);
  await confirm();
  await accept("Hebel-Trading");
  await expect.poll(() => account.orders.open("futures")).toEqual([]);
  await page.reload();
  // The message appears over the page at first, and moves to the chart once the chart is visible.
  await page
    .getByText(/Die Order liegt nicht mehr im Markt/)
    .first()
    .waitFor();
});

test("a stop that is moved ends as one stop, even if the old one stayed at first and the page was reloaded", async () => {
  const { page, world, chart, pill, account, near, confirm, drag } = await openChart();
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "buy");
  const stop = { ...LONG, action: "close", orderType: "market", size: "0.01" };
  const old = account.plans.placeOrder({ ...stop, triggerPrice: near(-0.002) });
  const stops = () => account.plans.orderRecords().map(({ orderId }) => orderId);
  world.server.fail("DELETE /api/crypto/trade/plan-order", { status: 429, body: { error: "rate_limited" } });
  await drag("futures-p:", 20);
  await confirm();
  await chart.getByText(/Der neue Stop liegt an der Börse, der alte vorerst auch noch/).waitFor();
  await expect.poll(() => pill("futures-p:").count()).toBe(2);
  expect(stops()).toEqual([old, expect.any(String)]);
  await page.reload();
  world.server.mend("DELETE /api/crypto/trade/plan-order");
  await expect.poll(stops).toEqual([expect.not.stringMatching(old)]);
});

test("a stop that the price passes during the question is neither set nor moved, and the old stop stays", async () => {
  const desk = await openChart();
  const { page, world, chart, account, near, confirm, pill, drag } = desk;
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "buy");
  await page.getByRole("button", { name: "+ SL" }).waitFor();
  await setPassedStop(desk);
  await pill("futures-draft").getByRole("button").click();

  const stop = { ...LONG, action: "close", orderType: "market", size: "0.01" };
  const old = account.plans.placeOrder({ ...stop, triggerPrice: near(-0.006) });
  await pill("futures-p:").waitFor();
  await drag("futures-p:", -20);
  await chart.getByText(/^Auslösepreis von/).waitFor();
  const asked = /auf ([\d,.]+) ändern/.exec(await chart.getByText(/^Auslösepreis von/).innerText())?.[1] ?? "";
  const trigger = Number(asked.replace(",", ""));
  world.market.move("BTCUSD", trigger - (world.market.quote("BTCUSD")?.last ?? 0) - 10);
  await confirm();
  await chart.getByText(/schon erreicht — nicht gesendet/).waitFor();
  expect(account.plans.orderRecords().map(({ orderId }) => orderId)).toEqual([old]);
  world.market.move("BTCUSD", -3000);
  await expect.poll(() => account.futures.positions).toEqual([]);
});
