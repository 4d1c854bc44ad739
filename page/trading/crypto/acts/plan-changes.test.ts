import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import type { PositionTpslPlan } from "../../../state/server/crypto-types";
import { installHost } from "../../../state/test-host";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { openExchangeCommands } from "../sending/exchange-follow-up";
import { resumeExchangeCommands } from "../sending/send-exchange-command";
import { subscribePositionTpsl } from "../stops/tpsl-plans";
import { deletePlan, movePlan, placeOfPlan } from "./plan-changes";

vi.stubGlobal("fetch", () => Promise.reject(new Error("no public price")));

const PLAN: PositionTpslPlan = {
  orderId: "7",
  symbol: "BTCUSDT",
  planType: "loss_plan",
  triggerPrice: 90,
  size: 0.0129,
  holdSide: "long",
};
const RULE = { pricePrecision: 2, quantityPrecision: 3 };
const NAME = "SL BTCUSDT · bitget";
const MOVED = "SL 95 BTCUSDT · bitget";
const PLACE = { panelId: "chart", exchange: "bitget" };

let markPrice: number;
let plans: PositionTpslPlan[];
/** The list of stops shows a change this much later. */
let listedAfterMs: number;
/** The answer to a change. `isSecond`: the change was delivered twice, and this answers the second delivery. */
let answer: { status: number; error?: string; isSecond?: boolean };
let isTold: boolean;
let sent: Record<string, unknown>[];
/** Ends all subscriptions and checks, as when the chart is closed. */
let leave: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  [plans, answer, isTold, sent] = [[PLAN], { status: 200 }, true, []];
  markPrice = 100;
  listedAfterMs = 0;
  const fetch = async ({ method, body, url }: ApiFetchRequest) => {
    const futures = { positions: [{ symbol: "BTCUSDT", holdSide: "long", size: 1, markPrice }] };
    if (url.includes("/positions")) return { status: 200, ok: true, data: { ok: true, futures } };
    if (method === "GET")
      return isTold ? { status: 200, ok: true, data: { ok: true, plans } } : { status: 500, ok: false, data: {} };
    const change = (body ?? {}) as Record<string, unknown>;
    sent.push(change);
    const { status, error, isSecond } = answer;
    const changed = method === "DELETE" ? [] : [{ ...PLAN, triggerPrice: Number(change.triggerPrice) }];
    const list = () => {
      plans = changed;
    };
    if (status === 200 || status === 504 || isSecond) setTimeout(list, listedAfterMs);
    return { status, ok: status === 200, data: { error } };
  };
  installHost({ api: { fetch: fetch as never } });
  const ends = [resumeExchangeCommands(), subscribePositionTpsl(() => {}, "bitget")];
  leave = () => {
    for (const end of ends) end();
  };
});
afterEach(() => {
  leave();
  CommandsStore.setState(CommandsStore.getInitialState());
  openExchangeCommands.store.setState({ commands: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const isLocked = () => runningAt(CommandsStore.getState(), placeOfPlan("bitget", "7")) !== undefined;
const texts = () => toast.list().map(({ text }) => text);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("a moved stop is rounded to the exchange's decimals, and stays locked for a moment", async () => {
  void movePlan(PLAN, 95.678, RULE, PLACE);
  await pass(300);
  expect([sent, isLocked()]).toMatchObject([[{ orderId: "7", triggerPrice: "95.67", size: "0.012" }], true]);
  await movePlan(PLAN, 96, RULE, PLACE);
  expect([sent.length, texts()]).toEqual([1, expect.arrayContaining([t("chart.tpsl.errBusy")])]);
  await pass(50);
  expect(isLocked()).toBe(false);
});

test.each([
  [94, 100, true],
  // The account's price can be seconds old.
  [100, 94, true],
  // Another coin has the same name at Bitget.
  [100, 5, false],
])("a stop isn't moved to a trigger that the price has already passed: %d, %d: %s", async (mark, price, isPassed) => {
  markPrice = mark;
  const quote = { symbol: "BTCUSDT", bidPr: String(price), askPr: String(price), ts: String(Date.now()) };
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json({ code: "00000", data: [quote] }));
  void movePlan(PLAN, 95, RULE, PLACE);
  await pass(350);
  expect(sent).toHaveLength(isPassed ? 0 : 1);
  expect(texts()).toEqual([expect.stringContaining(isPassed ? "schon erreicht" : "verschoben")]);
});

test.each([
  [400, "plan_executed", "chart.tpsl.errExecuted"],
  [400, "plan_execute_failed", "chart.tpsl.errExecuteFailed"],
  [400, "exchange_error", "chart.tpsl.errDelete"],
  // The server rejected the request before it asked the exchange.
  [401, "unauthorized", "cryptoTrade.err.auth"],
])("a deletion that is rejected with %s %s shows the reason", async (status, error, text) => {
  answer = { status, error };
  void deletePlan(PLAN, PLACE);
  await pass(4000);
  expect(texts()).toEqual([`${NAME}: ${t(text)}`]);
});

test.each([0, 2500])(
  "a change that was delivered twice isn't reported as rejected if the exchange lists it after %d ms",
  async (ms) => {
    listedAfterMs = ms;
    answer = { status: 400, error: "exchange_error", isSecond: true };
    void movePlan(PLAN, 95, RULE, PLACE);
    await pass(ms + 1000);
    expect(texts()).toEqual([t("chart.posModSlOk", { price: "95" })]);
    void deletePlan(PLAN, PLACE);
    await pass(ms + 1000);
    expect(texts()).toEqual([t("trade.orderGone", { command: NAME })]);
  },
);

test("moving a stop that no longer exists is reported as an error", async () => {
  [answer, plans] = [{ status: 400, error: "exchange_error" }, []];
  void movePlan(PLAN, 95, RULE, PLACE);
  await pass(350);
  expect(toast.list()).toMatchObject([{ tone: "error" }]);
});

test("a change whose answer was lost is checked, even after a reload, and its outcome is shown", async () => {
  answer = { status: 504 };
  isTold = false;
  void movePlan(PLAN, 95, RULE, PLACE);
  await pass(20_000);
  expect([texts(), isLocked()]).toEqual([[`${MOVED}: ${t("chart.tpsl.errUnclear")}`], true]);
  leave();
  isTold = true;
  CommandsStore.setState({ running: new Map() });
  leave = resumeExchangeCommands();
  await pass(0);
  expect([texts(), isLocked(), sent.length]).toEqual([[t("trade.commandRan", { command: MOVED })], false, 1]);
});

test.each([429, 502])("an unclear move (%i) isn't reported as rejected before its outcome is known", async (status) => {
  answer = { status };
  isTold = false;
  void movePlan(PLAN, 95, RULE, PLACE);
  await pass(350);
  expect([texts(), isLocked()]).toEqual([[`${MOVED}: ${t("chart.tpsl.errUnclear")}`], true]);
  isTold = true;
  await pass(10_000);
  // The line can be moved again, although the first change may still be carried out.
  expect([texts(), isLocked()]).toEqual([[`${MOVED}: ${t("chart.tpsl.errUnclear")}`], false]);
  await pass(180_000);
  expect([texts(), sent.length]).toEqual([[t("trade.commandDidNotRun", { command: MOVED })], 1]);
});

test("a line stays locked for a minute at most if the exchange's list can't be read", async () => {
  isTold = false;
  void deletePlan(PLAN, PLACE);
  await pass(55_000);
  expect([texts(), isLocked()]).toEqual([[], true]);
  // A newer message stays, because the user may not have read it yet.
  tellFault(PLACE.panelId, "not placed again", null);
  await pass(10_000);
  expect([texts(), isLocked()]).toEqual([["not placed again", t("chartOrder.bestandFehler")], false]);
  isTold = true;
  void deletePlan(PLAN, PLACE);
  await pass(400);
  expect(texts()).not.toContain(t("chartOrder.bestandFehler"));
});
