import { afterAll, beforeAll, expect, test } from "vitest";
import { openExchangeDesk } from "./exchange-desk";
import { typeInto } from "./type-into";

type Desk = Awaited<ReturnType<typeof openExchangeDesk>>;
const EXCHANGES = ["bitget", "binance", "okx", "mexc", "kraken"];

let desk: Desk;
beforeAll(async () => {
  desk = await openExchangeDesk(EXCHANGES);
  desk.world.market.halt("BTCUSD", true);
});
afterAll(() => desk.terminal.close());

test.each([
  ["Bitget", "bitget"],
  ["Binance", "binance"],
  ["OKX", "okx"],
  ["Mexc", "mexc"],
  ["Kraken", "kraken"],
])("at %s, a position can be opened, its stop and target can be changed, and all can be closed", async (name, id) => {
  const { page, world, ticket, section, accept } = desk;
  const account = world.server.crypto.account(id);
  const isTested = id !== "mexc";
  const chart = page.locator("section").filter({ has: page.locator('[data-tagebuch-symbol="BTCUSD"]') });
  const button = (label: string) => chart.getByRole("button", { name: label, exact: true });
  const confirm = () => button("Ja, ausführen").click();
  const last = world.market.quote("BTCUSD")?.last ?? 0;
  const at = (share: number) => Math.round(last * (1 + share));

  const change = ticket.getByRole("button", { name: "Konto wechseln" });
  if (await change.isVisible()) await change.click();
  await ticket.getByRole("button", { name: new RegExp(`^${name}`) }).click();
  await chart.getByText(`${name} · Futures 10×`).waitFor();
  await typeInto(chart.getByPlaceholder("Einsatz"), "100");
  await button("Kaufen").click();
  await confirm();
  if (!isTested) await accept("Ungetestete Börse");
  await accept("Hebel-Trading");
  await expect.poll(() => account.futures.positions).toHaveLength(1);

  const row = section(name).getByRole("row").filter({ hasText: "BTCUSDT" });
  const dialog = page.getByRole("dialog");
  const exits = () => account.plans.tpslRecords().map(({ planType, triggerPrice }) => [planType, triggerPrice]);
  const set = async (kind: "SL" | "TP", price: number) => {
    await row.getByRole("button", { name: "SL/TP" }).click();
    await dialog.getByRole("radio", { name: kind, exact: true }).click();
    await typeInto(dialog.getByLabel("Auslöse-Preis"), String(price));
    await dialog.getByRole("button", { name: "Setzen", exact: true }).click();
    await dialog.waitFor({ state: "detached" });
  };
  await set("SL", at(-0.01));
  await set("TP", at(0.01));
  await expect.poll(exits).toEqual([
    ["loss_plan", at(-0.01)],
    ["profit_plan", at(0.01)],
  ]);

  await row.getByRole("button", { name: "SL/TP" }).click();
  const add = dialog.getByRole("button", { name: "Setzen", exact: true });
  const level = (kind: string) => dialog.getByRole("listitem").filter({ hasText: kind });
  for (const [kind, share] of [
    ["SL", -0.005],
    ["TP", 0.005],
  ] as const) {
    await typeInto(level(kind).getByRole("textbox"), String(at(share)));
    // This button would set another stop, with the price below the list.
    expect(await add.isDisabled()).toBe(true);
    await level(kind).getByRole("textbox").press("Enter");
    await expect.poll(() => exits().map(([, price]) => price)).toContain(at(share));
    // Now it would set another one at a price that the user hasn't chosen.
    expect(await add.isDisabled()).toBe(true);
  }
  for (const kind of ["SL", "TP"])
    for (const name of [/^Löschen: /, "Löschen?"]) await level(kind).getByRole("button", { name }).click();
  await expect.poll(exits).toEqual([]);
  await expect.poll(() => level("").count()).toBe(0);
  expect(await add.isDisabled()).toBe(true);
  await dialog.getByRole("button", { name: "Abbrechen" }).click();

  await row.getByRole("button", { name: "½" }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await expect.poll(() => account.futures.positions[0]?.size).toBeCloseTo(0.0047, 4);
  await row.getByRole("button", { name: /^Schliessen/ }).click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await expect.poll(() => account.futures.positions).toEqual([]);
});

test("an order that blocks a position from being closed can be found and cancelled at the position", async () => {
  const { page, world, section } = desk;
  const account = world.server.crypto.account("kraken");
  const row = section("Kraken").getByRole("row").filter({ hasText: "BTCUSDT" });
  // The position of the test before may still be listed.
  await row.waitFor({ state: "detached" });
  const long = { market: "futures", symbol: "BTCUSDT", side: "long", size: "0.01", leverage_acknowledged: true };
  account.order({ ...long, action: "open", orderType: "market" }, "long");
  account.order({ ...long, action: "close", orderType: "limit", price: "150000" }, "limit");
  const close = row.getByRole("button", { name: /^Schliessen/ });
  await expect.poll(() => close.isDisabled()).toBe(true);
  await row.getByRole("button", { name: "SL/TP" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Order stornieren" }).click();
  await page.getByRole("button", { name: "Ja", exact: true }).click();
  await expect.poll(() => account.orders.open("futures")).toEqual([]);
  await page.getByRole("dialog").getByRole("button", { name: "Abbrechen" }).click();
  await close.click();
  await row.getByRole("button", { name: "Ausführen" }).click();
  await expect.poll(() => account.futures.positions).toEqual([]);
});

test("below a long list of stops, the price and the size of a new stop stay in view beside its button", async () => {
  const { page, world, section } = desk;
  const account = world.server.crypto.account("bitget");
  const long = { symbol: "BTCUSDT", size: "0.01", leverage_acknowledged: true };
  account.order({ ...long, market: "futures", side: "long", action: "open", orderType: "market" }, "long");
  for (let number = 0; number < 20; number++)
    account.plans.placeTpsl({ ...long, holdSide: "long", planType: "loss_plan", triggerPrice: `${90_000 + number}` });
  await section("Bitget").getByRole("button", { name: "SL/TP" }).click();
  const dialog = page.getByRole("dialog");
  await expect.poll(() => dialog.getByRole("listitem").count()).toBe(20);
  const isInSight = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
  };
  for (const part of [dialog.getByLabel("Auslöse-Preis"), dialog.getByText("Menge", { exact: true })])
    expect(await part.evaluate(isInSight)).toBe(true);
  await dialog.getByRole("button", { name: "Abbrechen" }).click();
});
