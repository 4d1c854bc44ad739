import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { startWorld, type World } from "../../world";
import { ask, type WorldRequest } from "../../world-client";

const TRADE = "https://kestrova.test/api/crypto/trade";
let world: World;

beforeEach(async () => {
  world = await startWorld({ exchanges: ["bitget", "mexc"] });
  world.market.halt("BTCUSD", true);
});
afterEach(() => world.stop());

const api = async (path: string, { headers, ...request }: WorldRequest = {}) => {
  const cookie = world.env.KESTROVA_WORLD_SESSION as string;
  return ask(world, TRADE + path, { ...request, headers: { Cookie: cookie, ...headers } });
};
const send = (path: string, body: object, key = "") =>
  api(path, { method: "POST", headers: { "x-idempotency-key": key }, body: { exchange: "bitget", ...body } });

let keys = 0;
const LONG = { market: "futures", symbol: "BTCUSDT", side: "long", action: "open", leverage_acknowledged: true };
const order = (body: object, key = `key-${++keys}`) => send("/order", { ...LONG, orderType: "market", ...body }, key);
const cancel = (orderId: string) =>
  api(`/order?exchange=bitget&market=futures&symbol=BTCUSDT&orderId=${orderId}`, { method: "DELETE" });
const openOrders = async () => (await api("/orders?exchange=bitget")).json.orders;
const info = async (clientOid: string) =>
  (await api(`/order-info?exchange=bitget&symbol=BTCUSDT&clientOid=${clientOid}`)).json;
const book = () => world.server.crypto.account("bitget");
const held = () => book().futures.positions.map(({ holdSide, size }) => [holdSide, size]);
const priceAt = (share: number) => ((world.market.quote("BTCUSD")?.last ?? 0) * share).toFixed(1);
const moveBy = (share: number) => world.market.move("BTCUSD", (world.market.quote("BTCUSD")?.last ?? 0) * share);

it("futures: a limit order is filled, and a partial stop closes its part of the position", async () => {
  expect((await order({ size: "0.02", orderType: "limit", price: priceAt(0.99) })).json).toMatchObject({
    replay: false,
  });
  expect(await openOrders()).toMatchObject([
    { side: "buy", tradeSide: "open", reduceOnly: false, size: "0.02", filledSize: "0" },
  ]);
  moveBy(-0.02);
  expect(await openOrders()).toEqual([]);
  const plan = { symbol: "BTCUSDT", holdSide: "long", leverage_acknowledged: true, size: "0.01" };
  const tpsl = { ...plan, planType: "loss_plan", triggerPrice: priceAt(0.98) };
  expect((await send("/position-tpsl", tpsl, "stop")).json).toEqual({ ok: true });
  const closing = { action: "close", orderType: "limit", price: priceAt(1.05), size: "0.005" };
  await order(closing);
  expect((await openOrders())[0]).toMatchObject({ side: "sell", tradeSide: "close", reduceOnly: true });

  const { futures, konto } = (await api("/positions?exchange=bitget")).json;
  expect(futures.positions[0]).toMatchObject({ holdSide: "long", size: 0.02, available: 0.015 });
  expect(futures.positions[0].stopLoss).toBe(Number(tpsl.triggerPrice));
  expect(konto.equityUsdt).toBeCloseTo(konto.guthabenUsdt + konto.unrealizedPL, 1);
  const { seiten } = (await api("/einstiege?exchange=bitget&symbol=BTCUSDT")).json;
  expect(seiten).toMatchObject([{ seite: "long", positionsGroesse: 0.02, einstiege: [{ menge: 0.02 }] }]);

  moveBy(-0.03);
  expect(held()).toEqual([["long", 0.01]]);
  expect((await api("/position-tpsl?exchange=bitget")).json.plans).toEqual([]);
});

it("stops grow with their position if the user has switched this on", async () => {
  const stop = {
    symbol: "BTCUSDT",
    planType: "loss_plan",
    triggerPrice: priceAt(0.9),
    holdSide: "long",
    size: "0.005",
  };
  const sizes = async () =>
    (await api("/position-tpsl?exchange=bitget")).json.plans.map(({ size }: { size: number }) => size);
  await order({ size: "0.01" });
  await send("/position-tpsl", { ...stop, leverage_acknowledged: true }, "stop");
  await order({ size: "0.01" });
  expect(await sizes()).toEqual([0.005]);
  expect((await send("/../tpsl-schalter", { symbol: "BTCUSDT", aktiv: true })).json).toEqual({ aktiv: true });
  await order({ size: "0.02" });
  expect(await sizes()).toEqual([0.01]);
});

it("a late server reports an order by an event first, then by its answer, and lists it last", async () => {
  await world.stop();
  world = await startWorld({ exchanges: ["bitget"], late: 600 });
  const seen: string[] = [];
  const stream = api("/positions/stream?exchange=bitget");
  const isListed = async () => (await openOrders()).length > 0;
  expect(await isListed()).toBe(false);
  void order({ size: "0.01", orderType: "limit", price: priceAt(0.9) }).then(() => seen.push("answer"));
  await vi.waitFor(() => expect(book().orders.open()).toHaveLength(1));
  while (!(await isListed()));
  seen.push("list");
  expect(seen).toEqual(["answer", "list"]);
  world.server.crypto.dropStreams();
  expect((await stream).text.match(/"art":"\w+"/g)).toEqual(
    ["bereit", "verbunden", "verbunden", "orders"].map((art) => `"art":"${art}"`),
  );
});

it("spot: coins that a waiting order reserves can't be sold again", async () => {
  const spot = { market: "spot", symbol: "BTCUSDT" };
  const buy = { ...spot, side: "buy", orderType: "market", quoteSize: "2000" };
  expect((await send("/order", buy, "buy")).json).toMatchObject({ replay: false });
  const { fills } = (await api("/holdings?exchange=bitget&symbol=BTCUSDT")).json;
  expect(fills).toMatchObject([{ side: "buy", feeCurrency: "base" }]);
  const size = (fills[0].baseAmount - 0.001).toFixed(6);
  const sale = { ...spot, side: "sell", orderType: "limit", price: priceAt(1.01), size };
  expect((await send("/order", sale, "sale-1")).json).toMatchObject({ replay: false });
  expect((await send("/order", sale, "sale-2")).json).toEqual({ error: "insufficient_balance" });
  moveBy(0.02);
  expect(await openOrders()).toEqual([]);
  expect(book().spot.amountOf("BTC")).toBeLessThan(0.001);
});

it("a plan order is placed when the price reaches its trigger", async () => {
  const plan = { ...LONG, orderType: "market", size: "0.01", triggerPrice: priceAt(1.01) };
  await send("/plan-order", plan, "plan");
  expect((await api("/plan-order?exchange=bitget&symbol=BTCUSDT")).json.plans).toMatchObject([{ side: "buy" }]);
  expect(held()).toEqual([]);
  moveBy(0.02);
  expect(held()).toEqual([["long", 0.01]]);
});

it("each rejection has its own error code", async () => {
  const limit = { orderType: "limit", price: priceAt(0.9), size: "0.01" };
  const refusals: [string, object][] = [
    ["unknown_symbol", { symbol: "NOUSDT", size: "1" }],
    ["leverage_not_acknowledged", { size: "0.01", leverage_acknowledged: false }],
    ["size_precision", { size: "0.01005" }],
    ["size_step", { symbol: "XRPUSDT", size: "15" }],
    ["invalid_body", { size: "1e-3" }],
    ["price_precision", { ...limit, price: "90000.55" }],
    ["price_not_allowed", { size: "0.01", price: "90000" }],
    ["insufficient_balance", { size: "50" }],
    ["exchange_error", { action: "close", size: "0.01" }],
  ];
  for (const [code, body] of refusals) expect((await order(body)).json, code).toMatchObject({ error: code });
  expect((await order({ exchange: "mexc", size: "0.01" })).json).toEqual({ error: "unverified_not_acknowledged" });
  const acknowledged = { exchange: "mexc", size: "0.01", unverified_acknowledged: true };
  expect((await order(acknowledged)).json).toMatchObject({ replay: false });
  expect(held()).toEqual([]);
});

it("a key executes its order only once, and is rejected for another order", async () => {
  const first = (await order({ size: "0.01" }, "same")).json;
  expect((await order({ size: "0.01" }, "same")).json).toEqual({ ...first, replay: true });
  expect(await order({ size: "0.02" }, "same")).toMatchObject({
    status: 409,
    json: { error: "idempotency_key_conflict" },
  });
  expect(held()).toEqual([["long", 0.01]]);
  await order({ action: "close", size: "0.05" }, "refused");
  expect(await order({ action: "close", size: "0.05" }, "refused")).toMatchObject({ status: 200, json: { ok: false } });
});

describe("faults that tests can cause", () => {
  const limit = { orderType: "limit", size: "0.01" };
  const placed = async (more = {}) => (await order({ ...limit, price: priceAt(0.99), ...more })).json;

  it("an order is filled partly", async () => {
    world.server.crypto.faults.cause("fillShare", 0.4);
    await placed({ price: priceAt(1.01) });
    expect(await openOrders()).toMatchObject([{ status: "partially_filled", filledSize: "0.004" }]);
    expect(held()).toEqual([["long", 0.004]]);
  });

  it("an order is filled between the last check and the cancel", async () => {
    const { orderId, clientOid } = await placed();
    world.server.crypto.faults.cause("fillBeforeCancel", 0.6);
    expect((await cancel(orderId)).status).toBe(204);
    expect(await info(clientOid)).toMatchObject({ found: true, status: "CANCELLED", gefuellteMenge: 0.006 });
    world.server.crypto.faults.cause("fillBeforeCancel", 1);
    expect((await cancel((await placed()).orderId)).status).toBe(400);
    expect(held()).toEqual([["long", 0.016]]);
  });

  it("an order is executed, but its answer gets lost or reports an error", async () => {
    world.server.fail("POST /api/crypto/trade/order", { loseAnswer: true, times: 1 });
    await expect(order({ size: "0.01" }, "lost")).rejects.toThrow();
    expect((await order({ size: "0.01" }, "lost")).json).toMatchObject({ replay: true });
    world.server.fail("POST /api/crypto/trade/order", { status: 502, afterwards: true, times: 1 });
    expect((await order({ size: "0.01" })).status).toBe(502);
    expect(held()).toEqual([["long", 0.02]]);
  });

  it.each([
    { status: 409, body: { error: "execution_in_progress" } },
    { status: 429, headers: { "Retry-After": "2" }, body: { error: "rate_limited" } },
    { status: 502, body: { error: "exchange_unreachable" } },
    { status: 200, body: { ok: false, error: "exchange_error" } },
  ])("the answer has status $status, and no order is placed", async (fault) => {
    world.server.fail("POST /api/crypto/trade/order", { ...fault, times: 1 });
    expect(await order({ size: "0.01" })).toMatchObject({ status: fault.status, json: fault.body });
    expect(held()).toEqual([]);
  });

  it("a post-only order is rejected, or accepted and then cancelled", async () => {
    const maker = { force: "post_only" };
    world.server.crypto.faults.cause("rejectPostOnly", "refuse");
    expect((await placed(maker)).message).toContain("post_only");
    world.server.crypto.faults.cause("rejectPostOnly", "cancel");
    const { clientOid } = await placed(maker);
    expect(await info(clientOid)).toMatchObject({ status: "CANCELLED", stornoGrund: "post_only_cancel" });
    const crossing = await placed({ ...maker, price: priceAt(1.01) });
    expect(await info(crossing.clientOid)).toMatchObject({ stornoGrund: "post_only_cancel", gefuellteMenge: 0 });
    expect(held()).toEqual([]);
  });

  it("a cancel fails, and an existing order isn't found", async () => {
    const { orderId, clientOid } = await placed();
    world.server.crypto.faults.cause("keepOnCancel", true);
    expect((await cancel(orderId)).status).toBe(502);
    world.server.crypto.faults.cause("forgetOrder", true);
    expect((await info(clientOid)).found).toBe(false);
    expect(await info(clientOid)).toMatchObject({ found: true, status: "LIVE" });
  });

  it("the stream of positions breaks after it has reported a fill", async () => {
    const stream = api("/positions/stream?exchange=bitget");
    await vi.waitFor(() => expect(world.server.requests.get("GET /api/crypto/trade/positions/stream")).toBe(1));
    await order({ size: "0.01" });
    world.server.crypto.dropStreams();
    expect((await stream).text).toContain('"art":"positionen"');
  });
});

describe("maker runs on the server", () => {
  const start = (more = {}) =>
    send("/maker-nachzieher", {
      aktion: "start",
      kennung: "t1",
      symbol: "BTCUSDT",
      seite: "long",
      handlung: "open",
      menge: "0.01",
      pricePrecision: 1,
      leverageAcknowledged: true,
      einstellungen: {
        geduldSek: 0,
        maxAbstandProzent: null,
        minAbstandMs: 0,
        abstandTicks: 1,
        nachAblauf: "abbrechen",
      },
      ...more,
    });
  const runs = async () => (await api("/maker-nachzieher")).json.auftraege;

  it("a run follows the price until its order is filled", async () => {
    await start();
    const [{ status }] = await runs();
    expect(status.art).toBe("laeuft");
    moveBy(0.01);
    const [moved] = await runs();
    expect(moved).toMatchObject({ laeuft: true, kennung: "t1", status: { anpassungen: 1 } });
    expect(moved.status.orderPreis).toBeGreaterThan(status.orderPreis);
    expect(await openOrders()).toHaveLength(1);
    moveBy(-0.01);
    expect(await runs()).toMatchObject([{ laeuft: false, status: { art: "gefuellt" } }]);
    expect(held()).toEqual([["long", 0.01]]);
  });

  it("a stopped run keeps its fills, and the server may not offer runs", async () => {
    const { id } = (await start()).json;
    const [waiting] = book().orders.open();
    if (waiting) book().orders.fill(waiting, 0.3);
    await send("/maker-nachzieher", { aktion: "stopp", id });
    const status = { art: "teilgefuellt", gefuellt: "0.003", rest: "0.007", grund: "abbruch", orderOffen: false };
    expect(await runs()).toMatchObject([{ laeuft: false, status }]);
    expect(await openOrders()).toEqual([]);
    world.server.crypto.faults.cause("noMakerRunner", true);
    expect((await start()).status).toBe(404);
  });
});
