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

vi.stubGlobal("fetch", () => Promise.reject(new Error("no public price")));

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

/** A simulated exchange that stores the keys of its orders. A fault decides what happens to an order and its answer. */
const book = new Set<string>();
type Fault = (carryOut: () => ApiFetchResult) => ApiFetchResult | Promise<ApiFetchResult>;
let faults: Fault[];
let bodies: string[];
/** The status that the exchange reports for its orders. */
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
    "rejected with HTTP status 200",
    () => answer(200, { ok: false, error: "insufficient_balance" }),
    "refused",
    refusal("insufficientBalance"),
    0,
  ],
  ["too many requests", () => answer(429), "refused", refusal("rateLimit"), 0],
  [
    "no protection against duplicates",
    () => answer(503, { error: "idempotency_unavailable" }),
    "refused",
    refusal("idempotencyUnavailable"),
    0,
  ],
  [
    "not sent by the main process",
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

test("a market order that was filled partly or not at all isn't reported as done", async () => {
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
  "a market order that was reported as done %s is checked again if the exchange couldn't look it up",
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
])("the outcome of an accepted close is shown only when the exchange reports it: %s", async (end, size, learned) => {
  const command = `${t("positions.close")} · ${NAME}`;
  [status, filled] = ["live", 0];
  await press({ kind: "order", request: { ...ORDER, action: "close" } }, { done: () => "closed" });
  expect(told()).toEqual([t("trade.taken", { command })]);
  await pass(300_000);
  expect(told()).toEqual([]);
  [status, filled] = [end, size];
  for (let waited = 0; told().length === 0 && waited < 300_000; waited += 1000) await pass(1000);
  expect(told()).toEqual(learned);
});

test("a partly filled order is reported even if the exchange needs three seconds to look it up", async () => {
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
])("an order that the server had received before is reported as %s", async (_, terms, state, text) => {
  status = state;
  faults = [(run) => ({ ...run(), data: { orderId: "1", replay: true } })];
  await press({ kind: "order", request: { ...ORDER, ...terms } });
  expect(told()).toEqual([text]);
});

test.each([{ force: "post_only" }, {}])(
  "a limit order that the exchange drops at once isn't reported as placed: %o",
  async (by) => {
    [status, filled] = ["canceled", 0];
    const request = { ...ORDER, orderType: "limit", price: "100", ...by } as const;
    expect(await press({ kind: "order", request })).toMatchObject({ result: "refused" });
    expect(told()).toEqual([refusal("exchangeError")]);
  },
);

describe("an order whose answer was lost is placed only once, and its outcome is shown", () => {
  test.each<[string, Fault[], string]>([
    ["the answer was lost", [lost], "done"],
    ["the answer was incomplete", [brokenOff], "done"],
    ["a gateway timed out", [gaveUp], "done"],
    ["the exchange was unreachable", [() => answer(502)], "done"],
    ["a gateway failed after the order was carried out", [turnedAway], "done"],
    ["the order is still being carried out", [() => answer(409, { error: "execution_in_progress" })], "done"],
    [
      "the order never arrived, and the balance is too small now",
      [() => NO_ANSWER, () => answer(400, { error: "insufficient_balance" })],
      "refused",
    ],
  ])("%s", async (_, those, end) => {
    faults = those;
    expect(await press()).toMatchObject({ result: end });
    expect([book.size, new Set(bodies).size, asks()]).toEqual([end === "done" ? 1 : 0, 1, false]);
    expect(told()).toEqual([end === "done" ? "placed" : refusal("insufficientBalance")]);
  });

  test("a repeated order that is rejected before its check says nothing about the first attempt", async () => {
    faults = [lost, () => answer(401), ...Array.from({ length: 20 }, () => () => answer(429))];
    isLooking = false;
    await press();
    await pass(8000);
    expect([asks(), told()]).toEqual([true, [`${NAME}: ${t("maker.stEnde.zustand_unbekannt")}`]]);
    isLooking = true;
    await pass(60_000);
    expect(told()).toEqual([t("trade.commandRan", { command: NAME })]);
  });

  test("an order that was partly filled and then cancelled isn't reported as done", async () => {
    faults = [lost];
    [status, filled] = ["cancelled", 0.2];
    await press();
    expect(told()).toEqual([`${NAME}: ${t("trade.partlyFilled", { filled: 0.2, rest: 0.3 })}`]);
  });
});

test("after a few seconds, an unclear order isn't sent again, but checked until its outcome is certain", async () => {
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

test("while an order may still run, the user is asked before the next one, and the first isn't sent again", async () => {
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

test("an unclear order isn't sent again while the next one is being sent", async () => {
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

test("an order that was sent twice and filled partly isn't reported as done", async () => {
  faults = [() => NO_ANSWER];
  [status, filled] = ["canceled", 0.2];
  await press();
  await pass(10_000);
  expect([book.size, told()]).toEqual([1, [`${NAME}: ${t("trade.partlyFilled", { filled: 0.2, rest: 0.3 })}`]]);
});

test("an unclear order stays unclear if another account of the exchange was linked since", async () => {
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

test("the user is told about an unclear close, and asked before the next order for the pair", async () => {
  isLooking = false;
  faults = Array.from({ length: 99 }, () => () => NO_ANSWER);
  await press({ kind: "order", request: { ...ORDER, action: "close" } });
  expect(told()[0]).toContain(t("cryptoTrade.err.closeOutcomeUnclear"));
  expect(asks()).toBe(true);
});

test("after a reload, the page finds out what became of an order that was being sent", async () => {
  book.add("left");
  openExchangeCommands.note("left", { command: COMMAND, panelId: "trade", at: Date.now() });
  stop = resumeExchangeCommands();
  expect([asks(), told()]).toEqual([true, [`${NAME}: ${t("maker.stEnde.zustand_unbekannt")}`]]);
  await pass(10);
  expect([book.size, asks(), told()]).toEqual([1, false, [t("trade.commandRan", { command: NAME })]]);
});

test("a page can start with a stored order whose outcome isn't known", async () => {
  openExchangeCommands.note("left", { command: COMMAND, panelId: "trade", at: Date.now() });
  vi.resetModules();
  const anew = await import("./exchange-follow-up");
  expect(anew.openExchangeCommands.get("left")?.command).toEqual(COMMAND);
});

test("an order that is still being sent isn't reported as unclear when the checks start again", async () => {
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

test("an unclear stop is sent again only for a few seconds, and never for the next position", async () => {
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
