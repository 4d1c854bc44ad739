import { expect, test } from "vitest";
import { openExchangeDesk } from "./exchange-desk";
import { signIn } from "./sign-in";

const LONG = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };
const TRADE = "/api/crypto/trade";
const UNREACHABLE = { error: "exchange_unreachable" };

/** Opens a long position of 0.01 coins, and starts to close half of it with an order that follows the price. */
async function startRun({ noMakerRunner = false, losesAnswer = false }) {
  const desk = await openExchangeDesk(["bitget"], { closesAsMaker: true });
  const { page, world, section } = desk;
  if (noMakerRunner) world.server.crypto.faults.cause("noMakerRunner", true);
  if (losesAnswer) world.server.fail(`POST ${TRADE}/maker-nachzieher`, { loseAnswer: true, times: 1 });
  const account = world.server.crypto.account("bitget");
  world.market.halt("BTCUSD", true);
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "before");
  const row = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await row.getByText(/läuft · Order bei [\d,.]+/).waitFor();
  return {
    ...desk,
    orders: () => account.orders.all.slice(1).map(({ size, status }) => [size, status]),
    notice: (text: string) => page.locator("[role=alert], [role=status]").filter({ hasText: text }),
  };
}

test("if the network sends the start of a maker run twice, only the wanted size is closed", async () => {
  const { world, orders } = await startRun({ losesAnswer: true });
  const live = () => orders().filter(([, status]) => status === "live");
  await expect.poll(live).toEqual([[0.005, "live"]]);
  world.market.move("BTCUSD", 300);
  await expect.poll(() => world.server.crypto.account("bitget").futures.positions[0]?.size).toBe(0.005);
});

test("while an order may still be in the market, no button offers to close the same size again", async () => {
  const { page, world, section } = await openExchangeDesk(["bitget"], { closesAsMaker: true });
  const account = world.server.crypto.account("bitget");
  world.server.crypto.faults.cause("noMakerRunner", true);
  world.market.halt("BTCUSD", true);
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "before");
  // The exchange accepts the order, but the server reports an error and doesn't find the order yet.
  world.server.fail(`POST ${TRADE}/order`, { status: 502, body: UNREACHABLE, afterwards: true });
  world.server.fail(`GET ${TRADE}/order-info`, { body: { found: false } });
  const row = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
  await row.getByRole("button", { name: "½" }).click();
  await row.getByText("50 % günstig (Maker) schliessen: 0.005 LONG").waitFor();
  await row.getByRole("button", { name: "Ausführen" }).click();
  const notice = page.getByRole("alert").filter({ hasText: "was aus der Order wurde" });
  await notice.getByText("Erst die liegende Order in der Börsen-App prüfen").waitFor();
  expect(await page.getByRole("button", { name: "Sofort zum Marktpreis" }).count()).toBe(0);
  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  const question = page.getByRole("button", { name: "Trotzdem senden" });
  await question.waitFor();
  expect(account.orders.all).toHaveLength(2);
  world.server.mend();
  world.market.move("BTCUSD", 300);
  await question.waitFor({ state: "detached" });
  await page.getByText("BTCUSDT Long: 0.005 geschlossen").waitFor();
  expect(account.futures.positions).toMatchObject([{ size: 0.005 }]);
});

test("after a reload, the page reports the outcome of an order that only the former page followed", async () => {
  const { page, world, orders, notice } = await startRun({ noMakerRunner: true });
  await page.reload();
  await notice("Das Terminal konnte die Order nicht weiter verfolgen.")
    .getByText("Die Order liegt noch im Markt")
    .waitFor();
  world.market.move("BTCUSD", 300);
  await notice("BTCUSDT Long: 0.005 geschlossen").waitFor();
  expect(orders()).toEqual([[0.005, "filled"]]);
});

test("a maker run on the server continues while the user is signed out, and the user can stop it later", async () => {
  const { page, terminal, orders, notice } = await startRun({});
  await terminal.shell.clickMenu("auth.logout");
  await page.getByRole("main").getByRole("button", { name: "Anmelden" }).waitFor();
  expect(await notice("BTCUSDT").count()).toBe(0);
  await signIn(terminal);
  await notice("Order liegt bei").getByRole("button", { name: "Abbrechen" }).click();
  await notice("BTCUSDT Long: NICHT geschlossen").waitFor();
  expect(orders()).toEqual([[0.005, "canceled"]]);
});

test.each([
  ["server", false],
  ["terminal", true],
])("a maker run in the %s that is stopped while offline ends when the connection is back", async (_, noMakerRunner) => {
  const { page, world, orders, notice } = await startRun({ noMakerRunner });
  const routes = ["maker-nachzieher", "order", "orders", "order-info"].map((route) => `${TRADE}/${route}`);
  for (const route of routes) world.server.fail(route, { drop: true });
  await notice("Order liegt bei").getByRole("button", { name: "Jetzt sofort schließen" }).click();
  await page.getByRole("button", { name: "Ja, jetzt" }).click();
  // Nobody knows the outcome of the order, so the terminal must not close anything a second time.
  await notice("Erst die liegende Order in der Börsen-App prüfen").waitFor();
  expect(orders()).toEqual([[0.005, "live"]]);
  world.server.mend();
  await notice("Von dir abgebrochen.").getByText("Auf dieser Seite noch offen: 0.01").waitFor();
  expect(orders()).toEqual([[0.005, "canceled"]]);
});

test("while the server is silent, a chart keeps its positions in grey, and a close isn't sent later", async () => {
  const { page, world, pill, section, button } = await openExchangeDesk(["bitget"]);
  const account = world.server.crypto.account("bitget");
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "before");
  await button(/^Bitget/).click();
  const entry = pill("crypto-entry");
  await entry.waitFor();
  const routes = [...world.server.requests.keys(), `POST ${TRADE}/order`];
  for (const route of routes) world.server.fail(route, { drop: true });
  world.server.streams.drop();
  await expect.poll(() => entry.getAttribute("class")).toContain("dim");
  // Wait for this message. By then, a faulty terminal would already have switched to another account.
  await page.getByText("Bitget · Hauptkonto CRYPTO · Abruf fehlgeschlagen").waitFor();
  await page.getByText("Live-Daten").waitFor();
  const row = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
  expect(await row.getByRole("button", { name: "½" }).isEnabled()).toBe(true);
  await page.clock.install();
  await entry.getByRole("button").click();
  await entry.getByRole("button").click();
  await page
    .getByText(/Ausgang der Schliess-Order .* unklar/)
    .first()
    .waitFor();
  world.server.mend();
  // A close order that was sent more than a minute ago can't arrive any more. Move the clock forward second by second,
  // because the page would take a jump for a sleep of the computer. The interval gives the server time to answer.
  const didNotRun = page.getByText(/^Schliessen · Long 0.01 BTCUSDT .* wurde nicht ausgeführt/);
  const passSecond = () => page.clock.fastForward(1000).then(() => didNotRun.count());
  await expect.poll(passSecond, { interval: 50 }).toBe(1);
  expect(account.orders.all.map(({ size }) => size)).toEqual([0.01]);
});

test("the notice of a maker run can close the position at once, even if no panel shows its symbol", async () => {
  const { page, world, section, orders, notice } = await startRun({});
  // The chart and the order panel switch to the new symbol, too.
  await page.getByRole("tabpanel", { name: "Watchlist" }).getByText("EURUSD").click();
  await page.getByRole("tab", { name: "Chart — EURUSD" }).waitFor();
  await notice("Order liegt bei").getByRole("button", { name: "Jetzt sofort schließen" }).click();
  await page.getByRole("button", { name: "Ja, jetzt" }).click();
  await expect.poll(() => world.server.crypto.account("bitget").futures.positions[0]?.size).toBe(0.005);
  expect(orders()).toEqual([
    [0.005, "canceled"],
    [0.005, "filled"],
  ]);
  await section("Bitget").getByText("0.005").first().waitFor();
});

test("a stop whose answer was lost is sent again unchanged, and doesn't replace the next stop", async () => {
  const { page, world, pill, drag, button } = await openExchangeDesk(["bitget"]);
  const account = world.server.crypto.account("bitget");
  const stops = () => account.plans.tpslRecords().map(({ size, triggerPrice }) => [size, triggerPrice]);
  const dialog = page.getByRole("dialog");
  const isLocked = () => dialog.getByText("Werte sind eingefroren").isVisible();
  const send = dialog.getByRole("button", { name: "Setzen", exact: true });
  const draw = async (by: number) => {
    await page.getByRole("button", { name: "+ SL" }).click();
    await drag("crypto-sl-tpsl-draft", by);
    await dialog.waitFor();
  };
  world.market.halt("BTCUSD", true);
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "before");
  await button(/^Bitget/).click();

  await draw(20);
  await dialog.getByRole("radio", { name: "50 %" }).click();
  world.server.fail(`POST ${TRADE}/position-tpsl`, { status: 502, body: UNREACHABLE, times: 1 });
  await send.click();
  await expect.poll(isLocked).toBe(true);
  await page.reload();
  await draw(-20);
  expect(await isLocked()).toBe(true);
  world.server.fail(`POST ${TRADE}/position-tpsl`, { status: 502, body: UNREACHABLE, afterwards: true, times: 1 });
  await send.click();
  await expect.poll(stops).toMatchObject([[0.005, expect.any(Number)]]);
  const [first] = stops();

  await page.reload();
  await pill("crypto-sl-").waitFor();
  await draw(-20);
  expect(await isLocked()).toBe(false);
  await send.click();
  await expect.poll(stops).toHaveLength(2);
  expect(stops()[0]).toEqual(first);
  expect(stops()[1]?.[1]).not.toBe(first?.[1]);
});
