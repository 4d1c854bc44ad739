import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult } from "../../../../src/page-api/types";
import type { CryptoFuturesOrderRequest } from "../../../state/server/crypto-types";
import { installHost } from "../../../state/test-host";
import { forgetAccount } from "../../../state/trade-route/forget-account";
import { wait } from "../../../state/wait";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { CommandsStore, warningAt } from "../../commands/running-commands";
import type { ExchangeCommand } from "./exchange-commands";
import { openExchangeCommands } from "./exchange-follow-up";
import { pressExchangeCommand, resumeExchangeCommands } from "./send-exchange-command";

const ORDER: CryptoFuturesOrderRequest & { exchange: string } = {
  market: "futures",
  symbol: "BTCUSDT",
  side: "long",
  action: "open",
  orderType: "market",
  size: "0.5",
  leverage_acknowledged: true,
  exchange: "bitget",
};
const COMMAND: ExchangeCommand = { kind: "order", request: ORDER };
const NAME = "Long 0.5 BTCUSDT · bitget";

const answer = (status: number, data: object = {}): ApiFetchResult => ({
  status,
  ok: status >= 200 && status < 300,
  data,
});
const NO_ANSWER: ApiFetchResult = { status: 0, ok: false, error: "timeout" };

/** An exchange with a book of its own. A fault decides what becomes of one order and of the answer to it. */
const book = new Set<string>();
type Fault = (carryOut: () => ApiFetchResult) => ApiFetchResult | Promise<ApiFetchResult>;
let faults: Fault[];
let bodies: string[];
/** What the exchange says of an order that it has. */
let status: string;
let filled: number;
let isLooking: boolean;

function serve({ url, method, headers, body }: ApiFetchRequest): ApiFetchResult | Promise<ApiFetchResult> {
  const { pathname, searchParams } = new URL(url);
  if (pathname === "/api/crypto/trade/order-info") {
    if (!isLooking) return answer(502);
    const isKnown = book.has((searchParams.get("clientOid") ?? "").replace("trade-futures-", ""));
    return answer(200, isKnown ? { found: true, orderId: "1", status, gefuellteMenge: filled } : { found: false });
  }
  if (pathname !== "/api/crypto/trade/order" || method !== "POST") return answer(404);
  const key = headers?.["X-Idempotency-Key"] ?? "";
  bodies.push(JSON.stringify(body));
  const carryOut = () => {
    const isKnown = book.has(key);
    if (!isKnown) book.add(key);
    return answer(200, { orderId: "1", clientOid: `trade-futures-${key}`, replay: isKnown });
  };
  return (faults.shift() ?? ((run) => run()))(carryOut);
}

const lost: Fault = (carryOut) => {
  carryOut();
  return NO_ANSWER;
};
const gaveUp: Fault = (carryOut) => {
  carryOut();
  return answer(408);
};
const turnedAway: Fault = (carryOut) => {
  carryOut();
  return { status: 503, ok: false, text: "upstream connect error" };
};
const brokenOff: Fault = (carryOut) => {
  carryOut();
  return { status: 200, ok: false, error: "response_error" };
};

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const told = () => toast.list().map(({ text }) => text);
const asks = () => warningAt({ account: "crypto-bitget", symbol: "BTCUSDT" }) !== null;
const onWanted = vi.fn();
const press = async (command: ExchangeCommand = COMMAND, more = {}) => {
  const pressed = pressExchangeCommand(command, { panelId: "trade", done: () => "placed", onWanted, ...more });
  let isOver = false;
  void pressed.then(() => (isOver = true));
  for (let waited = 0; !isOver && waited < 20_000; waited += 100) await pass(waited ? 100 : 0);
  return pressed;
};
let stop: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  book.clear();
  [faults, bodies, status, filled, isLooking] = [[], [], "filled", 0.5, true];
  installHost({ api: { fetch: async (request) => serve(request) } });
  stop = resumeExchangeCommands();
});
afterEach(() => {
  stop();
  CommandsStore.setState(CommandsStore.getInitialState());
  openExchangeCommands.store.setState({ commands: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const refusal = (text: string) => `${NAME}: ${t(`cryptoTrade.err.${text}`)}`;

test.each<[string, Fault, string, string, number]>([
  ["carried out", (run) => run(), "done", "placed", 1],
  [
    "refused with a status of success",
    () => answer(200, { ok: false, error: "insufficient_balance" }),
    "refused",
    refusal("insufficientBalance"),
    0,
  ],
  ["too many requests", () => answer(429), "refused", refusal("rateLimit"), 0],
  [
    "no lock against doubles",
    () => answer(503, { error: "idempotency_unavailable" }),
    "refused",
    refusal("idempotencyUnavailable"),
    0,
  ],
  [
    "never left the computer",
    () => ({ ok: false, error: "url not allowed" }) as never,
    "unsent",
    refusal("unknown"),
    0,
  ],
])("%s", async (_, fault, result, text, orders) => {
  faults = [fault];
  expect(await press()).toMatchObject({ result });
  expect([told(), book.size, asks()]).toEqual([[text], orders, false]);
});

test("a market order is not called done while the market took a part of it, or nothing", async () => {
  [status, filled] = ["canceled", 0.2];
  expect(await press()).toMatchObject({ result: "partly" });
  expect(told()).toEqual([`${NAME}: ${t("trade.partlyFilled", { filled: "0.2", rest: "0.3" })}`]);
  filled = 0;
  expect(await press()).toMatchObject({ result: "refused" });
});

test.each([
  ["at once", [] as Fault[]],
  ["after its answer was lost", [() => NO_ANSWER] as Fault[]],
])(
  "a market order that was called done %s is looked at again while the exchange's look-up is behind",
  async (_, those) => {
    faults = those;
    isLooking = false;
    [status, filled] = ["canceled", 0.2];
    await press();
    await pass(3000);
    isLooking = true;
    await pass(10_000);
    expect(told()).toContain(`${NAME}: ${t("trade.partlyFilled", { filled: "0.2", rest: "0.3" })}`);
  },
);

test.each([
  ["filled", 0.5, ["closed"]],
  ["canceled", 0, [t("trade.commandDidNotRun", { command: `${t("positions.close")} · ${NAME}` })]],
])(
  "a close that the exchange has taken is called closed only once it is known to be %s",
  async (end, size, learned) => {
    const command = `${t("positions.close")} · ${NAME}`;
    [status, filled] = ["live", 0];
    await press({ kind: "order", request: { ...ORDER, action: "close" } }, { done: () => "closed" });
    expect(told()).toEqual([t("trade.taken", { command })]);
    await pass(300_000);
    expect(told()).toEqual([]);
    [status, filled] = [end, size];
    for (let waited = 0; told().length === 0 && waited < 300_000; waited += 1000) await pass(1000);
    expect(told()).toEqual(learned);
  },
);

test("how much the market took is told as well while the exchange takes three seconds to look an order up", async () => {
  [status, filled] = ["canceled", 0.2];
  const slow = async (request: ApiFetchRequest) => {
    if (request.method === "GET") await wait(3000);
    return serve(request);
  };
  installHost({ api: { fetch: slow } });
  await press();
  await pass(30_000);
  expect(told()).toEqual([expect.stringContaining(t("trade.partlyFilled", { filled: "0.2", rest: "0.3" }))]);
});

test.each<[string, Partial<CryptoFuturesOrderRequest>, string, string]>([
  ["filled", {}, "filled", t("cryptoTrade.orderReplay")],
  ["waiting", { orderType: "limit", price: "100" }, "live", "placed"],
])("an order that the server has had before, and that is %s, is called so", async (_, terms, state, text) => {
  status = state;
  faults = [(run) => ({ ...run(), data: { orderId: "1", replay: true } })];
  await press({ kind: "order", request: { ...ORDER, ...terms } });
  expect(told()).toEqual([text]);
});

test.each([{ force: "post_only" }, {}])("a limit order that is dropped at once isn't called placed: %o", async (by) => {
  [status, filled] = ["canceled", 0];
  const request = { ...ORDER, orderType: "limit", price: "100", ...by } as const;
  expect(await press({ kind: "order", request })).toMatchObject({ result: "refused" });
  expect(told()).toEqual([refusal("exchangeError")]);
});

describe("an order whose answer was lost is one order, and what became of it is told", () => {
  test.each<[string, Fault[], string]>([
    ["the answer was lost", [lost], "done"],
    ["the answer broke off", [brokenOff], "done"],
    ["a gateway gave up waiting", [gaveUp], "done"],
    ["the exchange was out of reach", [() => answer(502)], "done"],
    ["a gateway lost the server that carried it out", [turnedAway], "done"],
    ["it is still being carried out", [() => answer(409, { error: "execution_in_progress" })], "done"],
    [
      "it never arrived, and is too large by now",
      [() => NO_ANSWER, () => answer(400, { error: "insufficient_balance" })],
      "refused",
    ],
  ])("%s", async (_, those, end) => {
    faults = those;
    expect(await press()).toMatchObject({ result: end });
    expect([book.size, new Set(bodies).size, asks()]).toEqual([end === "done" ? 1 : 0, 1, false]);
    expect(told()).toEqual([end === "done" ? "placed" : refusal("insufficientBalance")]);
  });

  test("a repetition that is turned away at the door says nothing of the first attempt", async () => {
    faults = [lost, () => answer(401), ...Array.from({ length: 20 }, () => () => answer(429))];
    isLooking = false;
    await press();
    await pass(8000);
    expect([asks(), told()]).toEqual([true, [`${NAME}: ${t("maker.stEnde.zustand_unbekannt")}`]]);
    isLooking = true;
    await pass(60_000);
    expect(told()).toEqual([t("trade.commandRan", { command: NAME })]);
  });

  test("an order that was cancelled with a part filled isn't told as done", async () => {
    faults = [lost];
    [status, filled] = ["cancelled", 0.2];
    await press();
    expect(told()).toEqual([`${NAME}: ${t("trade.partlyFilled", { filled: 0.2, rest: 0.3 })}`]);
  });
});

test("after a while the price is another one: the exchange is only asked, until it is certain", async () => {
  faults = Array.from({ length: 20 }, () => () => NO_ANSWER);
  await press();
  await pass(25_000);
  const sent = bodies.length;
  faults = [];
  await pass(30_000);
  expect([bodies.length, asks()]).toEqual([sent, true]);
  await pass(120_000);
  expect([book.size, asks(), told()]).toEqual([0, false, [t("trade.commandDidNotRun", { command: NAME })]]);
});

test("while one may still run the next one asks first; who wants it gets it, and the first isn't sent again", async () => {
  isLooking = false;
  faults = Array.from({ length: 20 }, () => () => NO_ANSWER);
  await press();
  expect(await press()).toBeNull();
  const question = toast.list().find(({ action }) => action);
  question?.action?.onClick();
  expect(onWanted).toHaveBeenCalledTimes(1);
  faults = [];
  expect(await press(COMMAND, { isWanted: true })).toMatchObject({ result: "done" });
  await pass(60_000);
  expect(book.size).toBe(1);
});

test("while the one that was wanted instead is on its way, the first isn't sent again", async () => {
  faults = Array.from({ length: 20 }, () => () => NO_ANSWER);
  await press();
  faults = [
    async (run) => {
      await new Promise((end) => setTimeout(end, 12_000));
      return run();
    },
  ];
  await press(COMMAND, { isWanted: true });
  await pass(60_000);
  expect(book.size).toBe(1);
});

test("an order that had to be sent again and was filled in part isn't told as done", async () => {
  faults = [() => NO_ANSWER];
  [status, filled] = ["canceled", 0.2];
  await press();
  await pass(10_000);
  expect([book.size, told()]).toEqual([1, [`${NAME}: ${t("trade.partlyFilled", { filled: 0.2, rest: 0.3 })}`]]);
});

test("an account that is linked with another key knows nothing of an unclear order, and calls none undone", async () => {
  faults = Array(99).fill(lost);
  isLooking = false;
  await press();
  forgetAccount("crypto-bitget");
  book.clear();
  isLooking = true;
  await pass(300_000);
  expect(told()).toEqual([`${NAME}: ${t("maker.stEnde.zustand_unbekannt")}`]);
  expect(asks()).toBe(true);
});

test("a close that stays unclear says so, and stands in the way of orders for the pair", async () => {
  isLooking = false;
  faults = Array.from({ length: 99 }, () => () => NO_ANSWER);
  await press({ kind: "order", request: { ...ORDER, action: "close" } });
  expect(told()[0]).toContain(t("cryptoTrade.err.closeOutcomeUnclear"));
  expect(asks()).toBe(true);
});

test("a page that is loaded anew finds out what became of the order that it was sending", async () => {
  book.add("left");
  openExchangeCommands.note("left", { command: COMMAND, panelId: "trade", at: Date.now() });
  stop = resumeExchangeCommands();
  expect([asks(), told()]).toEqual([true, [`${NAME}: ${t("maker.stEnde.zustand_unbekannt")}`]]);
  await pass(10);
  expect([book.size, asks(), told()]).toEqual([1, false, [t("trade.commandRan", { command: NAME })]]);
});

test("a page can begin with an order of which nobody knows", async () => {
  openExchangeCommands.note("left", { command: COMMAND, panelId: "trade", at: Date.now() });
  vi.resetModules();
  const anew = await import("./exchange-follow-up");
  expect(anew.openExchangeCommands.get("left")?.command).toEqual(COMMAND);
});

test("an order that is still on its way when the jobs begin anew isn't taken for a lost one", async () => {
  let send: (said: ApiFetchResult) => void = () => {};
  installHost({ api: { fetch: () => new Promise((resolve) => (send = resolve)) } });
  void press();
  await pass(10);
  stop = resumeExchangeCommands();
  expect(told()).toEqual([]);
  send(answer(200, { orderId: "1" }));
  await pass(2000);
  expect(told()).toEqual(["placed"]);
});

test("a stop that may not have arrived is sent again while its press lasts, and never for the next position", async () => {
  let positions = [{ symbol: "BTCUSDT", holdSide: "long", size: 1, available: 1, markPrice: 100 }];
  let sent = 0;
  const exchange = ({ url, method }: ApiFetchRequest) => {
    const { pathname } = new URL(url);
    if (pathname.endsWith("/positions")) return answer(200, { futures: { positions } });
    if (pathname.endsWith("/plan-order") && method === "POST") sent += 1;
    return answer(502);
  };
  installHost({ api: { fetch: async (request) => exchange(request) } });
  const terms = { symbol: "BTCUSDT", exchange: "bitget", side: "long", action: "close", orderType: "market" } as const;
  const stop = { ...terms, size: "1", triggerPrice: "90", leverage_acknowledged: true };
  await press({ kind: "plan", request: stop });
  const whilePressed = sent;
  expect(whilePressed).toBeGreaterThan(1);
  await pass(20_000);
  positions = [];
  await pass(60_000);
  expect(await press({ kind: "plan", request: stop }, { isWanted: true })).toMatchObject({
    result: "unsent",
    message: t("cryptoTrade.err.closePositionChanged"),
  });
  expect(sent).toBe(whilePressed);
});
