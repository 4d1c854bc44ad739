import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { drag } from "./order-ticket";

const BITCOIN = { groupSymbols: { blue: "BTCUSD" }, groupTimeframes: { blue: "M15" } };
const STORAGE = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: BITCOIN, version: 0 } };
const LONG = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true } as const;

/** Opens a chart of Bitcoin at Bitget, whose price stands still. */
async function openChart(storage = {}) {
  const terminal = await launch({ connected: 0, exchanges: ["bitget"], storage: { ...STORAGE, ...storage } });
  const { page, world } = terminal;
  const account = world.server.crypto.account("bitget");
  world.market.halt("BTCUSD", true);
  const price = world.market.quote("BTCUSD")?.last ?? 0;
  await page
    .getByRole("button", { name: /Bitget/ })
    .first()
    .click();
  const pill = (id: string) => page.locator(`[data-price-line^="${id}"]`);
  return {
    page,
    world,
    account,
    pill,
    near: (share: number) => (price * (1 + share)).toFixed(1),
    drag: (id: string, by: number) => drag(terminal, pill(id), by),
  };
}

test("a stop that is drawn, moved or deleted on the chart changes at the exchange, too", async () => {
  const { page, world, account, pill, drag } = await openChart();
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.01" }, "long");
  const stops = () => account.plans.tpslRecords();

  await page.getByRole("button", { name: "+ SL" }).click();
  await drag("crypto-sl-tpsl-draft", 20);
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("radio", { name: "50 %" }).click();
  await dialog.getByRole("button", { name: "Setzen", exact: true }).click();
  await expect.poll(stops).toMatchObject([{ planType: "loss_plan", size: 0.005 }]);
  const first = stops()[0]?.triggerPrice ?? 0;
  await pill("crypto-sl-")
    .getByText(`SL ${first.toFixed(1)}`)
    .waitFor();

  // The exchange moves the stop, but the answer gets lost. The terminal must check the stop and not report a failure.
  world.server.fail("PATCH /api/crypto/trade/position-tpsl", { loseAnswer: true, times: 1 });
  await drag("crypto-sl-", -20);
  await expect.poll(() => stops()[0]?.triggerPrice).toBeGreaterThan(first);
  await page.getByText("SL verschoben auf").waitFor();
  await pill("crypto-sl-")
    .getByText(`SL ${stops()[0]?.triggerPrice.toFixed(1)}`)
    .waitFor();

  await pill("crypto-sl-").getByRole("button").click();
  await pill("crypto-sl-").getByRole("button", { name: "Löschen?" }).click();
  await expect.poll(stops).toEqual([]);
  await pill("crypto-sl-").waitFor({ state: "detached" });
});

test("a spot order that is moved keeps only the size that wasn't filled yet", async () => {
  const { page, account, pill, near, drag } = await openChart();
  const buy = { market: "spot", symbol: "BTCUSDT", side: "buy" };
  const { orderId } = account.order({ ...buy, orderType: "limit", size: "0.01", price: near(-0.002) }, "buy");
  const order = account.orders.all.find((one) => one.orderId === orderId);
  if (!order) throw new Error("no order");
  account.orders.fill(order, 0.6);
  const open = () => account.orders.open("spot").map(({ size, price }) => ({ size, price }));

  await pill("spot-average").waitFor();
  await drag(`spot-${orderId}`, 20);
  const question = page.getByRole("alertdialog");
  await question.getByText("0.004 BTC").waitFor();
  await question.getByRole("button", { name: "Ja" }).click();
  await page.getByText(/Order auf .* verschoben/).waitFor();
  expect(open()).toMatchObject([{ size: 0.004 }]);
  expect(open()[0]?.price).toBeLessThan(Number(near(-0.002)));

  await pill(`spot-${account.orders.open("spot")[0]?.orderId}`)
    .getByRole("button")
    .click();
  await question.getByRole("button", { name: "Ja" }).click();
  await expect.poll(open).toEqual([]);
});

test("a long list of entries on the chart doesn't cover the position's label", async () => {
  const shown = { aktiv: true, ansicht: { liste: true } };
  const { page, account, pill } = await openChart({ "kestrova-tranchen-v1": { state: shown, version: 0 } });
  for (let number = 0; number < 30; number++)
    account.order({ ...LONG, action: "open", orderType: "market", size: "0.001" }, `entry-${number}`);
  await page.getByRole("button", { name: "Aufstockungen (30)" }).click();
  const isReadable = (label: Element) => {
    const { left, top, height } = label.getBoundingClientRect();
    return label.contains(document.elementFromPoint(left + 8, top + height / 2));
  };
  await expect.poll(() => pill("crypto-entry-").evaluate(isReadable)).toBe(true);
});

test("in a narrow chart, the account's name doesn't cover a position's liquidation price", async () => {
  const { page, account } = await openChart();
  account.order({ ...LONG, action: "open", orderType: "market", size: "0.001" }, "long");
  await page.setViewportSize({ width: 700, height: 800 });
  const parts = [page.getByText("Bitget · Futures 10×", { exact: true }), page.getByRole("button", { name: /LIQ \d/ })];
  const gap = async () => {
    const [name, price] = await Promise.all(parts.map((part) => part.first().boundingBox()));
    return name && price ? price.y - name.y - name.height : null;
  };
  await expect.poll(gap).toBeGreaterThan(0);
});
