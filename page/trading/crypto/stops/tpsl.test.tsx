import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { installHost, serverOf } from "../../../state/test-host";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { PositionTpslDialog } from "./PositionTpslDialog";
import { tpslDraft } from "./tpsl-draft";
import { matchPositionForPlan, refreshPositionTpsl, subscribePositionTpsl } from "./tpsl-plans";

vi.stubGlobal("fetch", () => Promise.reject(new Error("no public price")));

const RULE = { pricePrecision: 1, quantityPrecision: 3 };
const POSITION = { symbol: "BTCUSDT", holdSide: "long", size: 0.013, openPriceAvg: 100, cTime: 7 } as CryptoPosition;

test.each([
  ["50", {}, "0.006", 46.1],
  ["100", { size: 0.57 }, "0.57", 100],
  ["10", {}, "0.001", 7.6],
  ["1", {}, null, null],
  ["0", {}, null, null],
  ["101", {}, null, null],
  ["12.5", {}, null, null],
])("a stop for %s % of a position with %o has the size %s", (percent, change, sizeText, share) => {
  const draft = tpslDraft(percent, 110.19, { ...POSITION, ...change }, RULE, null);
  expect(draft).toMatchObject({ sizeText, share, triggerText: "110.1" });
});

test.each([
  [0.013, [50, 50], ["0.006", "0.007"]],
  [0.135, [25, 25, 50], ["0.033", "0.033", "0.069"]],
  [0.135, [33, 33, 33], ["0.044", "0.044", "0.044"]],
])(
  "of %d coins, targets for %j %% close %j, because the one that completes 100 %% closes the rest",
  (size, percents, parts) => {
    const sizes: string[] = [];
    for (const percent of percents) {
      const others = sizes.map(Number);
      sizes.push(tpslDraft(`${percent}`, 110, { ...POSITION, size }, RULE, null, others).sizeText ?? "");
    }
    expect(sizes).toEqual(parts);
  },
);

let sent: { key: string | undefined; body: unknown }[];
let answer: () => unknown;
let markPrice: number;
/** The open positions at the exchange. */
let held: CryptoPosition[];
const refuse = (status: number) => () => {
  throw status;
};

beforeEach(() => {
  [sent, plans] = [[], []];
  onDone.mockClear();
  const place = ({ headers, body }: ApiFetchRequest) => {
    sent.push({ key: headers?.["X-Idempotency-Key"], body });
    return answer();
  };
  markPrice = 100;
  held = [POSITION];
  const positions = () => ({ futures: { positions: held.map((position) => ({ ...position, markPrice })) } });
  const routes = { "/api/crypto/trade/position-tpsl": place, "/api/crypto/trade/positions": positions };
  installHost({ api: serverOf(routes) });
});
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const onDone = vi.fn();
/** The stops and targets that the position already has. */
let plans: PositionTpslPlan[];
const dialog = (position: CryptoPosition, triggerPrice: number, kind: "sl" | "tp") => (
  <PositionTpslDialog
    symbol="BTCUSDT"
    kind={kind}
    triggerPrice={triggerPrice}
    position={position}
    rule={RULE}
    exchange="bitget"
    plans={plans}
    onClose={() => {}}
    onDone={onDone}
  />
);
const open = (position = POSITION, triggerPrice = 90, kind: "sl" | "tp" = "sl") =>
  render(dialog(position, triggerPrice, kind));
const confirm = () =>
  act(async () => void fireEvent.click(screen.getByRole("button", { name: t("chart.tpsl.confirm") })));
const isLocked = () => screen.queryByText(t("chart.tpsl.retryLocked")) !== null;

test("a second stop for the whole position is sent, but the user learns first that the old one stays", async () => {
  const old = { orderId: "1", symbol: "BTCUSDT", triggerPrice: 95, holdSide: "long" } as const;
  const isWarned = () => screen.queryByText(t("chart.tpsl.overbooked")) !== null;
  plans = [{ ...old, planType: "pos_profit" }];
  open();
  expect(isWarned()).toBe(false);
  cleanup();
  plans = [{ ...old, planType: "loss_plan", size: 0.007 }];
  open();
  expect(isWarned()).toBe(true);
  fireEvent.click(screen.getByRole("radio", { name: "25 %" }));
  expect(isWarned()).toBe(false);
  fireEvent.click(screen.getByRole("radio", { name: "100 %" }));
  answer = () => ({ ok: true });
  await confirm();
  expect(sent).toHaveLength(1);
});

test("while the market price is unknown, a stop far from the entry price is sent, because the price may have moved", async () => {
  answer = () => ({ ok: true });
  markPrice = 500;
  open(POSITION, 450);
  await confirm();
  expect(sent).toHaveLength(1);
});

test("a stop that lacks a digit isn't sent, and its field says why", async () => {
  answer = () => ({ ok: true });
  open({ ...POSITION, markPrice });
  for (const [isRight, value] of ["9", "90"].entries()) {
    fireEvent.change(screen.getAllByRole("textbox")[0] as HTMLElement, { target: { value } });
    expect(screen.queryAllByText(t("trade.feedbackSlTooFar"))).toHaveLength(isRight ? 0 : 1);
    await confirm();
    expect(sent).toHaveLength(isRight);
  }
});

test("a price and a share that were typed before the choice between stop and target stay", async () => {
  answer = () => ({ ok: true });
  const { rerender } = open();
  fireEvent.change(screen.getByLabelText(t("chart.tpsl.priceLabel")), { target: { value: "105" } });
  fireEvent.click(screen.getByRole("radio", { name: "50 %" }));
  rerender(dialog(POSITION, 101, "tp"));
  await confirm();
  expect(sent).toMatchObject([{ body: { planType: "profit_plan", triggerPrice: "105", size: "0.006" } }]);
});

test("an unclear stop can only be sent again unchanged, even after a reload", async () => {
  answer = refuse(502);
  open();
  fireEvent.click(screen.getByRole("radio", { name: "50 %" }));
  await confirm();
  expect(isLocked()).toBe(true);
  cleanup();
  // The user has dragged the line to another price meanwhile.
  open(POSITION, 80);
  expect(isLocked()).toBe(true);
  answer = () => ({ ok: true });
  await confirm();
  expect(sent[1]).toEqual(sent[0]);
  expect(sent[0]?.body).toMatchObject({ triggerPrice: "90", size: "0.006", planType: "loss_plan" });
  expect(onDone).toHaveBeenCalledTimes(1);
  cleanup();
  open();
  expect(isLocked()).toBe(false);
});

test("after the exchange has listed an unclear stop, the next stop is sent as a new one", async () => {
  answer = refuse(502);
  open();
  await confirm();
  cleanup();
  const plan = { orderId: "1", symbol: "BTCUSDT", planType: "pos_loss", holdSide: "long", size: 0.013 };
  const told = async (triggerPrice: number) => {
    answer = () => ({ ok: true, plans: [{ ...plan, triggerPrice }] });
    const end = subscribePositionTpsl(() => {}, "bitget");
    await refreshPositionTpsl("bitget");
    end();
    open(POSITION, 80);
    const locked = isLocked();
    cleanup();
    return locked;
  };
  expect([await told(91), await told(90)]).toEqual([true, false]);
});

test("the next attempt has a new key and free values after a rejection, and for a later position", async () => {
  answer = refuse(403);
  open();
  await confirm();
  const isTold = () => screen.queryByText(t("cryptoTrade.err.forbidden")) !== null;
  expect([isLocked(), isTold()]).toEqual([false, true]);
  fireEvent.change(screen.getByLabelText(t("chart.tpsl.priceLabel")), { target: { value: "91" } });
  expect(isTold()).toBe(false);
  answer = refuse(429);
  await confirm();
  expect(sent[1]?.key).not.toBe(sent[0]?.key);
  expect(isLocked()).toBe(true);
  cleanup();
  open({ ...POSITION, cTime: 8 });
  expect(isLocked()).toBe(false);
});

test.each([
  ["sl", 90, 89],
  ["tp", 110, 111],
] as const)("a %s at %d isn't sent if the price has already passed it", async (kind, triggerPrice, now) => {
  markPrice = now;
  open(POSITION, triggerPrice, kind);
  await confirm();
  expect(sent).toEqual([]);
  screen.getByText(t("cryptoTrade.err.triggerPassed", { trigger: triggerPrice, price: now }));
  expect(isLocked()).toBe(false);
});

test.each([
  ["was closed", []],
  ["was replaced by a later one of the same side", [{ ...POSITION, size: 0.5, cTime: 8 }]],
  ["was replaced by one of the other side", [{ ...POSITION, holdSide: "short" as const }]],
  ["was closed, while another pair has one", [{ ...POSITION, symbol: "ETHUSDT" }]],
])("no stop is sent if its position %s", async (_, now) => {
  held = now;
  open();
  await confirm();
  expect(sent).toEqual([]);
  screen.getByText(t("cryptoTrade.err.closePositionChanged"));
});

test("a stop isn't sent if the computer slept while the price was checked", async () => {
  const { fetch } = serverOf({});
  const posts = vi.fn(fetch);
  vi.useFakeTimers({ toFake: ["Date"] });
  installHost({
    api: {
      fetch: async (request) => {
        if (request.method !== "GET") return posts(request);
        vi.setSystemTime(Date.now() + 3_600_000);
        return { status: 200, ok: true, data: { futures: { positions: [{ ...POSITION, markPrice }] } } };
      },
    },
  });
  open();
  await confirm();
  vi.useRealTimers();
  screen.getByText(t("trade.tooLate"));
  expect(posts).not.toHaveBeenCalled();
});

test("an unclear stop that the price has passed can be replaced by a new one", async () => {
  answer = refuse(502);
  open(POSITION, 90);
  await confirm();
  cleanup();
  markPrice = 89;
  open(POSITION, 80);
  await confirm();
  expect([sent.length, isLocked()]).toEqual([1, false]);
  answer = () => ({ ok: true });
  await confirm();
  expect(sent[1]?.body).toMatchObject({ triggerPrice: "80" });
  expect(sent[1]?.key).not.toBe(sent[0]?.key);
});

test("a typed price is sent, unless its dot was probably meant as a thousands separator", async () => {
  answer = () => ({ ok: true });
  markPrice = 105_000;
  open({ ...POSITION, openPriceAvg: 105_000 }, 104_000);
  const type = (value: string) =>
    fireEvent.change(screen.getByLabelText(t("chart.tpsl.priceLabel")), { target: { value } });
  type("104.500");
  await confirm();
  expect(sent).toEqual([]);
  type("104500.5");
  await confirm();
  expect(sent).toMatchObject([{ body: { triggerPrice: "104500.5" } }]);
  // The exchange's list may contain the stop only seconds later.
  expect(toast.list().at(-1)?.text).toBe(`SL BTCUSDT 104500.5: ${t("cryptoTrade.orderPlaced")}`);
});

test("a stop that the exchange doesn't confirm isn't shown as set", async () => {
  onDone.mockClear();
  answer = () => ({ ok: false });
  open();
  await confirm();
  expect(onDone).not.toHaveBeenCalled();
  screen.getByText(t("cryptoTrade.err.exchangeError"));
});

test("after a server error, a stop is unclear, no matter which error code the server sends", async () => {
  const fault = { status: 500, ok: false, data: { error: "exchange_error" } };
  const positions = { status: 200, ok: true, data: { futures: { positions: [{ ...POSITION, markPrice }] } } };
  installHost({ api: { fetch: async ({ method }) => (method === "POST" ? fault : positions) } });
  open();
  await confirm();
  expect(isLocked()).toBe(true);
  screen.getByText(t("cryptoTrade.err.unknown"));
});

test("a refresh succeeds only with the answer to a new request", async () => {
  const plans = vi.fn();
  answer = () => ({ ok: true, plans: [{ orderId: "1", triggerPrice: "90" }, "odd"] });
  const end = subscribePositionTpsl(plans, "okx");
  expect(await refreshPositionTpsl("okx")).toBe(true);
  expect(plans).toHaveBeenLastCalledWith([{ orderId: "1", triggerPrice: 90 }]);
  answer = refuse(500);
  expect(await refreshPositionTpsl("okx")).toBe(false);
  answer = refuse(409);
  expect(await refreshPositionTpsl()).toBe(true);
  expect(plans).toHaveBeenLastCalledWith(null);
  const other = subscribePositionTpsl(() => {}, "bybit");
  expect(await refreshPositionTpsl()).toBe(false);
  const waiting = refreshPositionTpsl("okx");
  end();
  other();
  expect(await waiting).toBe(false);
});

test("a stop whose side isn't confirmed is matched only if there is a single position", () => {
  const short = { ...POSITION, holdSide: "short" } as const;
  const plan = { holdSide: "short", holdSideConfirmed: false } as const;
  expect(matchPositionForPlan(plan, [POSITION])).toBe(POSITION);
  expect(matchPositionForPlan(plan, [POSITION, short])).toBeNull();
  expect(matchPositionForPlan({ ...plan, holdSideConfirmed: true }, [POSITION, short])).toBe(short);
});
