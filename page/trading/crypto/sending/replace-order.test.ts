import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { TerminalApi } from "../../../../src/page-api/terminal";
import type { ApiFetchRequest, PositionsStreamEvent } from "../../../../src/page-api/types";
import type { CryptoFuturesOrderRequest, CryptoSpotOrderRequest } from "../../../state/server/crypto-types";
import { reloadPersistedStores } from "../../../state/storage/create-store";
import { installHost, pushChannel, serverOf } from "../../../state/test-host";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { notePlacedOrder } from "../orders/placed-orders";
import { followAccount } from "../pair/account-news";
import { keepRule } from "../pair/kept-rules";
import { planOrders } from "../pair/pair-facts";
import { lastCryptoPositions, subscribeCryptoPositions } from "../positions/positions-feed";
import { type OpenExchangeCommand, openExchangeCommands } from "./exchange-follow-up";
import { replaceOrder } from "./replace-order";
import { pressExchangeCommand, resumeExchangeCommands } from "./send-exchange-command";

beforeEach(() => void vi.stubGlobal("fetch", () => Promise.reject(new Error("no public price"))));

const TRADE = "/api/crypto/trade";
const PLACE = { symbol: "BTCUSDT", exchange: "bitget" };
const FUTURES: CryptoFuturesOrderRequest = {
  market: "futures",
  symbol: "BTCUSDT",
  side: "long",
  action: "open",
  orderType: "limit",
  size: "1",
  leverage_acknowledged: true,
};
const SPOT: CryptoSpotOrderRequest = { market: "spot", symbol: "BTCUSDT", side: "buy", orderType: "limit", size: "1" };

/** The exchange's state. Its only limit order is over one coin. Fills during the cancel show only in the account. */
let exchange: {
  order: boolean;
  held: number;
  coin: string;
  free: number;
  markPrice: number;
  takenOnCancel: number;
  stops: number[];
  /** More trigger orders, in addition to `stops`. */
  others: ReturnType<typeof stopAt>[];
  fault: number;
  kept: number | null;
  /** What the list says about the limit order's fill. */
  told: { filledSize?: number; status?: string; price?: number };
};
/** The keys of the received orders. An order that arrives twice with the same key is carried out only once. */
let keys: Set<string | undefined>;
let sizes: string[];

beforeEach(() => {
  exchange = {
    order: true,
    held: 2,
    coin: "BTC",
    free: 2,
    markPrice: 100,
    takenOnCancel: 0,
    stops: [90],
    others: [],
    fault: 0,
    kept: null,
    told: { filledSize: 0 },
  };
  sizes = [];
  keys = new Set();
  const { fetch } = serverOf({
    [`${TRADE}/positions`]: () => ({
      futures: {
        positions: [{ symbol: "BTCUSDT", holdSide: "long", size: exchange.held, markPrice: exchange.markPrice }],
      },
      spot: { assets: [{ coin: exchange.coin, available: exchange.free }] },
    }),
    [`${TRADE}/orders`]: () => ({
      ok: true,
      orders: exchange.order ? [{ ...PLACE, orderId: "7", size: 1, ...exchange.told }] : [],
    }),
    [`${TRADE}/order`]: cancelOrPlace,
    [`${TRADE}/plan-order`]: changeStops,
  });
  installHost({ api: { fetch } });
});
afterEach(() => {
  openExchangeCommands.store.setState({ commands: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
});

function cancelOrPlace({ method, body, url }: ApiFetchRequest) {
  if (method === "POST") sizes.push(String((body as { size: string }).size));
  else {
    const { takenOnCancel: taken } = exchange;
    const isSale = url.includes("spot") && isSelling;
    exchange = { ...exchange, order: false, held: 2 + taken, free: isSale ? 3 - taken : 2 + taken };
  }
  return { ok: true, orderId: "8" };
}

const stopAt = (triggerPrice: number, orderId = String(triggerPrice), side = "sell") => ({
  ...{ symbol: "BTCUSDT", orderType: "market", tradeSide: "close", size: 1 },
  ...{ orderId, triggerPrice, side },
});

function changeStops({ method, body, url, headers }: ApiFetchRequest) {
  if (method === "GET") return { ok: true, plans: [...exchange.stops.map((at) => stopAt(at)), ...exchange.others] };
  const key = headers?.["X-Idempotency-Key"];
  if (key && keys.has(key)) return { ok: true, replay: true };
  if (method === "DELETE" && url.includes(`orderId=${exchange.kept}`)) throw 429;
  if (method === "POST" && [429, 504].includes(exchange.fault)) throw exchange.fault;
  if (method === "POST") keys.add(key);
  if (method === "POST")
    exchange.stops = [...new Set([...exchange.stops, Number((body as { triggerPrice: string }).triggerPrice)])];
  else {
    exchange.stops = exchange.stops.filter((at) => !url.includes(`orderId=${at}`));
    exchange.others = exchange.others.filter(({ orderId }) => !url.includes(`orderId=${orderId}`));
  }
  const { fault } = exchange;
  exchange.fault = 0;
  if (fault) throw fault;
  return { ok: true };
}

let isSelling = false;
const pressed = () => ({
  pressedAt: steadyNow(),
  panelId: "c1",
  done: () => "moved",
  lost: (why: string) => `lost: ${why}`,
  unclear: String,
});

/** Moves the exchange's only limit order. `request` is the new order, without its size. */
const moveOrder = (request: typeof FUTURES | typeof SPOT, replace = replaceOrder) =>
  replace({
    ...pressed(),
    cancel: { kind: "cancel", request: { ...PLACE, market: request.market, orderId: "7" } },
    order: (size) => ({
      ok: true,
      body: { kind: "order", request: { ...request, size: String(size), exchange: "bitget" } },
    }),
  });

test.each([
  ["a futures order", FUTURES, 0.6, "0.4"],
  ["a purchase", SPOT, 0.6, "0.4"],
  ["a sale", { ...SPOT, side: "sell" as const }, 0.6, "0.4"],
  ["an order that wasn't filled", FUTURES, 0, "1"],
  ["a sale that wasn't filled", { ...SPOT, side: "sell" as const }, 0, "1"],
  ["a purchase of a coin that the account lists under another name", SPOT, 0.6, "0.4", "XBT"],
  ["a sale of such a coin", { ...SPOT, side: "sell" as const }, 0.6, "0.4", "XBT"],
])("the new order has the size that was left after the cancel: %s", async (_, request, taken, left, coin = "BTC") => {
  vi.useFakeTimers();
  exchange.takenOnCancel = taken;
  exchange.coin = coin;
  const terms = { pricePrecision: 1, quantityPrecision: 4, minTradeAmount: 0, minTradeUsdt: 0 };
  keepRule("bitget", "BTCUSDT", "spot", { ...terms, baseCoin: coin });
  isSelling = request.side === "sell";
  void moveOrder(request);
  await vi.advanceTimersByTimeAsync(4000);
  expect(sizes).toEqual([left]);
  expect(toast.list().map(({ text }) => text)).toEqual(["moved"]);
  localStorage.clear();
  reloadPersistedStores();
  vi.useRealTimers();
});

test.each([
  ["a sale is moved even if the account shows the cancel only a second later", 0, 1000, ["1"]],
  ["coins that may all have been sold before the cancel aren't sold again", 1, 0, []],
])("%s", async (_, taken, shownAfterMs, placed) => {
  vi.useFakeTimers();
  exchange.takenOnCancel = taken;
  isSelling = true;
  const { fetch } = (window.terminal as TerminalApi).api;
  const showLate = async (request: ApiFetchRequest) => {
    const answer = await fetch(request);
    if (request.method === "DELETE") {
      const { free } = exchange;
      exchange.free = 2;
      setTimeout(() => (exchange.free = free), shownAfterMs);
    }
    return answer;
  };
  installHost({ api: { fetch: showLate } });
  void moveOrder({ ...SPOT, side: "sell" });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sizes).toEqual(placed);
  vi.useRealTimers();
});

test.each([
  ["before the cancel, so the old order stays", true, t("chartOrder.bestandFehler")],
  ["after the cancel", false, `lost: ${t("maker.stEnde.zustand_unbekannt")}`],
])(
  "no new order is placed if nobody knows the fill, because the account can't be read %s",
  async (_, isOrderOpen, text) => {
    vi.useFakeTimers();
    exchange.takenOnCancel = 0.6;
    const { fetch } = (window.terminal as TerminalApi).api;
    const isLost = ({ url }: ApiFetchRequest) => url.includes("/positions") && exchange.order === isOrderOpen;
    installHost({ api: { fetch: async (request) => (isLost(request) ? { status: 503, ok: false } : fetch(request)) } });
    void moveOrder(FUTURES);
    await vi.advanceTimersByTimeAsync(10_000);
    expect([exchange.order, sizes, toast.list().map((told) => told.text)]).toEqual([isOrderOpen, [], [text]]);
    vi.useRealTimers();
  },
);

describe("if the list doesn't say how much of an order is filled", () => {
  const GONE = { found: true, orderId: "7", status: "canceled", gefuellteMenge: 0.6 };
  test.each([
    ["an order that the exchange calls untouched is moved completely", "live", false, ["1"], "moved"],
    ["a partly filled order stays where it is", "partially_filled", false, [], t("chartOrder.fuellungUnbekannt")],
    [
      "the filled part of an order that was placed here isn't ordered again",
      "partially_filled",
      true,
      ["0.4"],
      "moved",
    ],
  ])("%s", async (_, status, isOwn, placed, text) => {
    vi.useFakeTimers();
    exchange.told = { status };
    if (isOwn) notePlacedOrder("bitget", "7", "c7");
    const { fetch } = (window.terminal as TerminalApi).api;
    const info = { status: 200, ok: true, data: GONE };
    installHost({ api: { fetch: async (one) => (one.url.includes("clientOid=c7") ? info : fetch(one)) } });
    void moveOrder(FUTURES);
    await vi.advanceTimersByTimeAsync(4000);
    expect([sizes, toast.list().map((told) => told.text)]).toEqual([placed, [text]]);
    expect(exchange.order).toBe(placed.length === 0);
    localStorage.clear();
    reloadPersistedStores();
    vi.useRealTimers();
  });
});

test("a fill during the cancel isn't ordered again if the account shows it only seconds later", async () => {
  vi.useFakeTimers();
  exchange.takenOnCancel = 0.6;
  isSelling = false;
  const { fetch } = (window.terminal as TerminalApi).api;
  const late = async (request: ApiFetchRequest) => {
    const answer = await fetch(request);
    if (request.method === "DELETE") {
      // The account shows the fill in two parts.
      exchange.held = 2;
      setTimeout(() => (exchange.held = 2.3), 1000);
      setTimeout(() => (exchange.held = 2.6), 2900);
    }
    return answer;
  };
  installHost({ api: { fetch: late } });
  void moveOrder(FUTURES);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sizes).toEqual(["0.4"]);
  vi.useRealTimers();
});

test.each([
  ["the list of orders shows it later than the account", 0, 2500],
  ["the account shows it later than the list of orders", 2500, 0],
  ["both show it late", 1500, 1500],
])("a fill just before an order is moved counts exactly once if %s", async (_, accountLateMs, listLateMs) => {
  vi.useFakeTimers();
  const stream = pushChannel<PositionsStreamEvent>();
  const cryptoStrom = { start: async () => true, stop: async () => true, onEreignis: stream.on };
  installHost({ ...window.terminal, cryptoStrom });
  const leave = followAccount("bitget", { setStreaming() {}, changed() {}, commanded() {} }, ["orders"]);
  stream.send({ art: "orders", boerse: "bitget" });
  setTimeout(() => (exchange.held = 2.6), accountLateMs);
  setTimeout(() => (exchange.told = { filledSize: 0.6 }), listLateMs);
  exchange.takenOnCancel = 0.6;
  isSelling = false;
  await vi.advanceTimersByTimeAsync(0);
  void moveOrder(FUTURES);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([sizes, toast.list().map(({ text }) => text)]).toEqual([["0.4"], ["moved"]]);
  leave();
  vi.useRealTimers();
});

describe("an order that was placed here", () => {
  let info: () => object;
  beforeEach(() => {
    vi.useFakeTimers();
    exchange.takenOnCancel = 0.6;
    const { fetch } = (window.terminal as TerminalApi).api;
    const serve = async (request: ApiFetchRequest) => {
      const { pathname, searchParams } = new URL(request.url);
      const isInfo = pathname.endsWith("/order-info") && searchParams.get("clientOid")?.startsWith("trade-futures-");
      if (isInfo) return { status: 200, ok: true, data: info() };
      return request.method === "POST" ? { ...(await fetch(request)), data: { orderId: "7" } } : fetch(request);
    };
    installHost({ api: { fetch: serve } });
  });
  afterEach(() => {
    localStorage.clear();
    reloadPersistedStores();
    vi.useRealTimers();
  });
  const reports = (status: string, gefuellteMenge = 0) => ({ found: true, orderId: "7", status, gefuellteMenge });

  test("is out of the market for less than a second while it is moved, even after a restart", async () => {
    info = () => (exchange.order ? reports("live") : reports("canceled", 0.6));
    const request = { ...FUTURES, price: "90", exchange: "bitget" };
    void pressExchangeCommand({ kind: "order", request }, { panelId: "c1", onWanted() {} });
    await vi.advanceTimersByTimeAsync(1000);
    vi.resetModules();
    const { replaceOrder: replaceAnew } = await import("./replace-order");
    void moveOrder(FUTURES, replaceAnew);
    await vi.advanceTimersByTimeAsync(900);
    expect(sizes).toEqual(["1", "0.4"]);
  });

  test.each([
    [3000, ["0.4"]],
    [6000, []],
  ])("is moved if the exchange reports the cancel in time: after %d ms", async (ms, placed) => {
    notePlacedOrder("bitget", "7", "trade-futures-k");
    info = () => reports("live");
    setTimeout(() => (info = () => reports("canceled", 0.6)), ms);
    void moveOrder(FUTURES);
    await vi.advanceTimersByTimeAsync(15_000);
    expect(sizes).toEqual(placed);
  });

  test("is moved even if the exchange is slow to send the account", async () => {
    const { fetch } = (window.terminal as TerminalApi).api;
    const slow = (request: ApiFetchRequest) =>
      wait(request.url.includes("/positions") ? 2500 : 0).then(() => fetch(request));
    installHost({ api: { fetch: slow } });
    notePlacedOrder("bitget", "7", "trade-futures-k");
    info = () => reports("canceled", 0.6);
    void moveOrder(FUTURES);
    await vi.advanceTimersByTimeAsync(5000);
    expect(sizes).toEqual(["0.4"]);
  });

  test("is moved even if the exchange can't look it up", async () => {
    notePlacedOrder("bitget", "7", "trade-futures-k");
    info = () => ({ ok: false, error: "exchange_error" });
    void moveOrder(FUTURES);
    await vi.advanceTimersByTimeAsync(15_000);
    expect(sizes).toEqual(["0.4"]);
  });
});

test("an order for all of the money isn't cancelled for one that costs too much", async () => {
  exchange = { ...exchange, coin: "USDT", free: 5, told: { filledSize: 0, price: 100 } };
  expect(await moveOrder({ ...SPOT, price: "106" })).toBeNull();
  expect([exchange.order, sizes]).toEqual([true, []]);
  await moveOrder({ ...SPOT, price: "104" });
  expect(sizes).toEqual(["1"]);
});

test("no new order is placed if the answer to the cancel was incomplete", async () => {
  vi.useFakeTimers();
  const { fetch } = (window.terminal as TerminalApi).api;
  const cut = { status: 200, ok: true, data: null, text: '{"ok":false,"err' };
  installHost({ api: { fetch: async (request) => (request.method === "DELETE" ? cut : fetch(request)) } });
  const moved = moveOrder(FUTURES);
  await vi.advanceTimersByTimeAsync(15_000);
  expect([(await moved)?.result, sizes]).toEqual(["unclear", []]);
  vi.useRealTimers();
});

const HOURS = 3_600_000;

test.each([
  ["is slow", "/orders", 3000, ["1"], "moved"],
  ["is slow", `${TRADE}/order`, 8000, ["1"], "moved"],
  ["sleeps while the old order is looked up", "/orders", 8 * HOURS, [], t("trade.tooLate")],
  ["sleeps while the old order is cancelled", `${TRADE}/order`, 8 * HOURS, [], `lost: ${t("trade.tooLate")}`],
])(
  "an order is moved soon after the press or not at all: the computer %s (%s, %d ms)",
  async (_, path, ms, placed, text) => {
    vi.useFakeTimers();
    const { fetch } = (window.terminal as TerminalApi).api;
    const slow = async (request: ApiFetchRequest) => {
      const answer = await fetch(request);
      if (request.method !== "POST" && new URL(request.url).pathname.endsWith(path)) vi.setSystemTime(Date.now() + ms);
      return answer;
    };
    installHost({ api: { fetch: slow } });
    void moveOrder(FUTURES);
    await vi.advanceTimersByTimeAsync(4000);
    expect([sizes, toast.list().map((told) => told.text)]).toEqual([placed, [expect.stringContaining(text)]]);
    vi.useRealTimers();
  },
);

const moveStop = (from: number, to: number, action: "open" | "close" = "close") =>
  replaceOrder({
    ...pressed(),
    cancel: { kind: "cancelPlan", request: { ...PLACE, orderId: String(from) } },
    order: (size) => {
      const terms = { side: "long", action, orderType: "market", leverage_acknowledged: true } as const;
      return {
        ok: true,
        body: { kind: "plan", request: { ...PLACE, ...terms, size: String(size), triggerPrice: String(to) } },
      };
    },
  });

test.each([
  ["accepts the new stop", 0, [95], "moved"],
  ["rejects the new stop", 429, [90], t("cryptoTrade.err.rateLimit")],
  ["accepts the new stop, but the answer is lost", 502, [95], "moved"],
])("a position has one stop after a move when the exchange %s", async (_, fault, stops, text) => {
  exchange.fault = fault;
  await moveStop(90, 95);
  await vi.waitFor(() => expect(exchange.stops).toEqual(stops));
  expect(toast.list()[0]?.text).toContain(text);
});

test.each([
  ["a stop is moved", "sell", "close", 95, [95]],
  ["an order that was filled since the last list isn't placed again", "buy", "open", 105, []],
] as const)("if the exchange needs four seconds for each answer, %s", async (_, side, tradeSide, to, stops) => {
  vi.useFakeTimers();
  exchange = { ...exchange, stops: [], others: [{ ...stopAt(90, "90", side), tradeSide }] };
  const leave = planOrders.subscribe({ ...PLACE, market: "futures" }, () => {});
  await vi.advanceTimersByTimeAsync(100);
  if (tradeSide === "open") exchange.others = [];
  const { fetch } = (window.terminal as TerminalApi).api;
  installHost({ api: { fetch: (request) => wait(4000).then(() => fetch(request)) } });
  const quote = { symbol: "BTCUSDT", bidPr: "99", askPr: "101", ts: String(Date.now()) };
  vi.stubGlobal("fetch", async () => Response.json({ code: "00000", data: [quote] }));
  void moveStop(90, to, tradeSide);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(exchange).toMatchObject({ stops, others: [] });
  leave();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.each([
  ["a stop", "close", 94],
  ["a buy stop", "open", 96],
] as const)(
  "%s isn't sent if the price has already passed its trigger, and the old order stays",
  async (_, action, price) => {
    exchange.markPrice = price;
    await moveStop(90, 95, action);
    expect(exchange.stops).toEqual([90]);
    expect(toast.list()[0]?.text).toContain(t("cryptoTrade.err.triggerPassed", { trigger: 95, price }));
  },
);

test("an unclear stop isn't sent again after the price has passed its trigger", async () => {
  vi.useFakeTimers();
  const stop = resumeExchangeCommands();
  exchange.fault = 504;
  const moved = moveStop(90, 95);
  await vi.advanceTimersByTimeAsync(100);
  exchange = { ...exchange, fault: 0, markPrice: 94 };
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await moved).toMatchObject({ result: "unclear" });
  exchange.markPrice = 100;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(exchange.stops).toEqual([90]);
  stop();
  vi.useRealTimers();
});

describe("if the exchange doesn't delete the old stop", () => {
  const DAY = 86_400_000;
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  const told = () => toast.list().map(({ text }) => text);
  let stop: () => void;
  beforeEach(() => {
    vi.useFakeTimers();
    exchange.kept = 90;
    stop = resumeExchangeCommands();
  });
  afterEach(() => {
    stop();
    vi.useRealTimers();
  });

  test("the user is told about both stops, and the old one is deleted as soon as possible", async () => {
    await moveStop(90, 95);
    await pass(60_000);
    expect([exchange.stops, told()]).toEqual([[90, 95], [expect.stringContaining(t("chartOrder.alterStopNoch"))]]);
    exchange.kept = null;
    await pass(120_000);
    expect(exchange.stops).toEqual([95]);
  });

  test("the old stop isn't deleted if the new one no longer exists", async () => {
    await moveStop(90, 95);
    exchange = { ...exchange, stops: [90], kept: null };
    await pass(600_000);
    expect([exchange.stops, told()]).toEqual([[90], [expect.stringContaining("wurde nicht ausgeführt")]]);
  });

  test("the old stop is also deleted if the new one was moved again", async () => {
    await moveStop(90, 95);
    await moveStop(95, 96);
    exchange.kept = null;
    await pass(60_000);
    expect(exchange.stops).toEqual([96]);
  });

  test.each([
    ["the new stop was being sent", "plan"],
    ["the old stop was being deleted", "cancelPlan"],
  ])("the old stop is deleted after a weekend if the program ended while %s", async (_, kind) => {
    const notes: OpenExchangeCommand[] = [];
    const endNotes = openExchangeCommands.store.subscribe(({ commands }) => notes.push(...Object.values(commands)));
    await moveStop(90, 95);
    endNotes();
    stop();
    const left = notes.find(({ command }) => command.kind === kind) as OpenExchangeCommand;
    openExchangeCommands.store.setState({ commands: { left } });
    vi.setSystemTime(Date.now() + 3 * DAY);
    exchange.kept = null;
    stop = resumeExchangeCommands();
    await pass(10_000);
    expect([exchange.stops, openExchangeCommands.store.getState().commands]).toEqual([[95], {}]);
  });
});

describe("the old stop isn't deleted", () => {
  const move = async (meanwhile: () => void) => {
    vi.useFakeTimers();
    const stop = resumeExchangeCommands();
    const moved = moveStop(90, 95);
    await vi.advanceTimersByTimeAsync(10_000);
    await moved;
    meanwhile();
    exchange.kept = null;
    await vi.advanceTimersByTimeAsync(600_000);
    stop();
    vi.useRealTimers();
    return exchange.stops;
  };

  test("if the user has deleted the new stop, whose answer was lost", async () => {
    exchange.fault = 502;
    exchange.kept = 90;
    expect(await move(() => (exchange.stops = [90]))).toEqual([90]);
  });

  test("if the old stop was changed on another device", async () => {
    exchange.kept = 90;
    await move(() => (exchange = { ...exchange, stops: [95], others: [stopAt(97, "90")] }));
    expect(exchange.others).toHaveLength(1);
  });

  test("if the position was enlarged on another device, because both stops are needed now", async () => {
    exchange.kept = 90;
    const leave = subscribeCryptoPositions(() => {}, "bitget");
    await vi.waitFor(() => expect(lastCryptoPositions("bitget")).not.toBeNull());
    expect(await move(() => (exchange.held = 4))).toEqual([90, 95]);
    leave();
  });

  test("if the only stop at the new price belongs to the other side", async () => {
    exchange.kept = 90;
    expect(await move(() => (exchange = { ...exchange, stops: [90], others: [stopAt(95, "s", "buy")] }))).toEqual([90]);
  });
});
