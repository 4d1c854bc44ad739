import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest, PositionsStreamEvent } from "../../../../src/page-api/types";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import { installHost, later, pushChannel, serverOf } from "../../../state/test-host";
import type { Known } from "../../../state/use-answer";
import { createFuturesMakerBoerse } from "../maker/futures-orders";
import type { MakerRunRequest } from "../maker/run-types";
import { restFault } from "../order-rules";
import { computeSpotFillPosition } from "../positions/spot-fills";
import { ruleOf } from "./kept-rules";
import { openOrders, ordersOf, pairTerms, planOrders, spotFills } from "./pair-facts";

const PAIR = { exchange: "bitget", market: "futures", symbol: "BTCUSDT" } as const;
const ORDERS = "/api/crypto/trade/orders";
const META = "/api/crypto/trade/meta";
const listOf = (...ids: string[]) => ({ ok: true, exchange: "bitget", orders: ids.map((orderId) => ({ orderId })) });

const stream = pushChannel<PositionsStreamEvent>();
let availableUsdt: number;
let answer: (request: ApiFetchRequest) => unknown;
let meta: () => unknown;
let server: ReturnType<typeof serverOf>;
let ends: (() => void)[];

beforeEach(() => {
  vi.useFakeTimers();
  ends = [];
  answer = () => listOf("1");
  meta = () => ({ ...PAIR, rule: { pricePrecision: 1, quantityPrecision: 4 }, futures: { availableUsdt } });
  server = serverOf({
    [ORDERS]: (request) => answer(request),
    "/api/crypto/trade/plan-order": (request) => answer(request),
    "/api/crypto/trade/holdings": (request) => answer(request),
    "/api/crypto/trade/order": () => ({ ok: true }),
    [META]: () => meta(),
  });
  installHost({ api: server, cryptoStrom: { start: async () => true, stop: async () => true, onEreignis: stream.on } });
});
afterEach(() => {
  for (const end of ends) end();
  vi.useRealTimers();
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const reads = () => server.asked.filter((line) => line.startsWith(`GET ${ORDERS}`)).length;
const idsIn = (known: Known<unknown> | undefined) =>
  ordersOf(known?.value, "bitget")?.map(({ orderId }) => orderId) ?? null;

function follow() {
  const told: Known<unknown>[] = [];
  ends.push(openOrders.subscribe(PAIR, (known) => told.push(known)));
  return () => told.at(-1);
}

test("all views of a pair share one request, and a new view gets the known data at once", async () => {
  const first = follow();
  expect(idsIn(first())).toBe(null);
  await pass(0);
  const second = follow();
  expect([idsIn(first()), idsIn(second()), reads()]).toEqual([["1"], ["1"], 1]);
});

test("an answer to a request from before a command doesn't replace newer data", async () => {
  const known = follow();
  await pass(0);
  const old = later<unknown>();
  answer = () => old.promise;
  openOrders.refresh(PAIR);
  await pass(0);
  answer = () => listOf("1", "2");
  await cryptoTradeApi.cancelOrder("futures", "BTCUSDT", "9", "bitget");
  await pass(0);
  expect(idsIn(known())).toEqual(["1", "2"]);
  old.settle(listOf("1"));
  await pass(0);
  expect(idsIn(known())).toEqual(["1", "2"]);
});

test("several events lead to at most one request a second, and events of other exchanges are ignored", async () => {
  follow();
  await pass(1000);
  for (const boerse of ["okx", "bitget", "bitget"]) stream.send({ art: "orders", boerse });
  stream.send({ art: "positionen", boerse: "bitget" });
  await pass(900);
  expect(reads()).toBe(2);
});

test("an order that the server lists only a second after its event appears soon, even on a busy account", async () => {
  const known = follow();
  stream.send({ art: "verbunden", boerse: "bitget" });
  await pass(1000);
  stream.send({ art: "orders", boerse: "bitget" });
  for (let second = 0; second < 4; second++) {
    await pass(1000);
    answer = () => listOf("1", "2");
    stream.send({ art: "positionen", boerse: "bitget" });
  }
  expect(idsIn(known())).toEqual(["1", "2"]);
});

test("the free margin is updated at once after an order and after a cancel", async () => {
  const told = vi.fn();
  availableUsdt = 1000;
  ends.push(pairTerms.subscribe(PAIR, told));
  await pass(0);
  availableUsdt = 200;
  const order = { side: "long", action: "open", orderType: "market", size: "1", leverage_acknowledged: true } as const;
  await cryptoTradeApi.placeOrder({ ...PAIR, ...order }, "key");
  await pass(0);
  expect(told.mock.lastCall?.[0].value.futures).toEqual({ availableUsdt: 200 });
  availableUsdt = 1000;
  await cryptoTradeApi.cancelOrder("futures", PAIR.symbol, "1", PAIR.exchange);
  await pass(0);
  expect(told.mock.lastCall?.[0].value.futures).toEqual({ availableUsdt: 1000 });
  // A maker run moves its order every few seconds, which doesn't change the free margin. So nothing must be requested.
  server.asked.length = 0;
  const place = { exchangeId: PAIR.exchange, exSymbol: PAIR.symbol, seite: "long", aktion: "open" } as const;
  const run = createFuturesMakerBoerse({
    ...place,
    idempotenzKey: () => "key",
    extra: {},
  } as unknown as MakerRunRequest);
  await run.setze(100, "1", run.kennung());
  await run.storniere("1");
  await pass(0);
  expect(server.asked.filter((line) => line.includes(META))).toEqual([]);
});

test("after a failure, the last data stays and is marked as outdated", async () => {
  const known = follow();
  await pass(0);
  answer = () => {
    throw 503;
  };
  await pass(6000);
  expect([idsIn(known()), known()?.askedAt, known()?.fault]).toEqual([["1"], expect.any(Number), expect.anything()]);
});

test("a fill with numbers as strings is read, and an invalid fill beside it is ignored", async () => {
  const told = vi.fn();
  answer = () => ({ fillsSupported: true, fills: [null, { side: "buy", price: "100", baseAmount: "2" }] });
  ends.push(spotFills.subscribe({ ...PAIR, market: "spot" }, told));
  await pass(0);
  expect(computeSpotFillPosition(told.mock.lastCall?.[0].value.fills)).toMatchObject({ position: 2, avgEntry: 100 });
});

test("a pair's rules and leverage are read even if their numbers are strings", async () => {
  const rule = { pricePrecision: "1", quantityPrecision: "4", maxLeverage: "125" };
  const futures = { marginMode: "isolated", leverage: { long: "20", short: "10" }, availableUsdt: "500" };
  meta = () => ({ ...PAIR, rule, futures });
  const told = vi.fn();
  ends.push(pairTerms.subscribe(PAIR, told));
  await pass(0);
  expect(told.mock.lastCall?.[0].value).toMatchObject({
    rule: { pricePrecision: 1, quantityPrecision: 4, maxLeverage: 125 },
    futures: { leverage: { long: 20, short: 10 }, availableUsdt: 500 },
  });
});

test.each([
  ["that trading in the pair is suspended", { rule: { pricePrecision: 1, quantityPrecision: 4, online: false } }],
  ["that the pair doesn't exist", { ok: false, error: "unknown_symbol" }],
])("coins can be bought again soon after the server has said %s", async (_, refusal) => {
  const spot = { ...PAIR, market: "spot" } as const;
  const open = () => ({ ...spot, rule: { pricePrecision: 1, quantityPrecision: 4, online: true } });
  const fault = () => restFault(ruleOf("bitget", "BTCUSDT", "spot"), false);
  meta = open;
  ends.push(pairTerms.subscribe(spot, () => {}));
  await pass(0);
  meta = () => ({ ...spot, ...refusal });
  pairTerms.refresh(spot);
  await pass(0);
  expect(fault()).toBe("symbolNotTradeable");
  meta = open;
  await pass(10_000);
  expect(fault()).toBe(null);
});

test.each([
  [501, []],
  [400, null],
  [401, null],
  [404, null],
  [409, null],
  [429, null],
  [502, null],
])("if the request for trigger orders is rejected with %s, the result is %j", async (status, plans) => {
  answer = () => {
    throw status;
  };
  const told = vi.fn();
  ends.push(planOrders.subscribe(PAIR, told));
  await pass(0);
  expect(told.mock.lastCall?.[0].value).toEqual(plans);
});
