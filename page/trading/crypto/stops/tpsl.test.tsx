import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { installHost, serverOf } from "../../../state/test-host";
import { t } from "../../../texts";
import { PositionTpslDialog } from "./PositionTpslDialog";
import { tpslDraft } from "./tpsl-draft";
import { matchPositionForPlan, refreshPositionTpsl, subscribePositionTpsl } from "./tpsl-plans";

const RULE = { pricePrecision: 1, quantityPrecision: 3 };
const POSITION = { symbol: "BTCUSDT", holdSide: "long", size: 0.013, openPriceAvg: 100, cTime: 7 } as CryptoPosition;

test.each([
  ["50", {}, "0.006", 46.1, false],
  ["100", { size: 0.57 }, "0.57", 100, false],
  ["10", {}, "0.001", 7.6, false],
  ["1", {}, null, null, false],
  ["0", {}, null, null, false],
  ["101", {}, null, null, false],
  ["12.5", {}, null, null, false],
])("%s % of a position with %o closes %s", (percent, change, sizeText, share, isOverbooked) => {
  const draft = tpslDraft(percent, 110.19, { ...POSITION, ...change }, RULE, null);
  expect(draft).toMatchObject({ sizeText, share, isOverbooked, triggerText: "110.1" });
});

let sent: { key: string | undefined; body: unknown }[];
let answer: () => unknown;
let markPrice: number;
/** What the exchange says is open. */
let held: CryptoPosition[];
const refuse = (status: number) => () => {
  throw status;
};

beforeEach(() => {
  sent = [];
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
const open = (position = POSITION, triggerPrice = 90, kind: "sl" | "tp" = "sl") =>
  render(
    <PositionTpslDialog
      symbol="BTCUSDT"
      kind={kind}
      triggerPrice={triggerPrice}
      position={position}
      rule={RULE}
      exchange="bitget"
      onClose={() => {}}
      onDone={onDone}
    />,
  );
const confirm = () =>
  act(async () => void fireEvent.click(screen.getByRole("button", { name: t("chart.tpsl.confirm") })));
const isLocked = () => screen.queryByText(t("chart.tpsl.retryLocked")) !== null;

test("a stop that may be there is sent again to the letter, also after a reload", async () => {
  answer = refuse(502);
  open();
  fireEvent.click(screen.getByRole("radio", { name: "50 %" }));
  await confirm();
  expect(isLocked()).toBe(true);
  cleanup();
  // The line was dragged elsewhere meanwhile.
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

test("a stop of unclear fate that the exchange turns out to have isn't sent again in place of the next one", async () => {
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

test("a refusal frees the choice and the key; so does a position that was opened since", async () => {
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
] as const)("a %s at %d that the price has passed by now isn't sent", async (kind, triggerPrice, now) => {
  markPrice = now;
  open(POSITION, triggerPrice, kind);
  await confirm();
  expect(sent).toEqual([]);
  screen.getByText(t("cryptoTrade.err.triggerPassed", { trigger: triggerPrice, price: now }));
  expect(isLocked()).toBe(false);
});

test.each([
  ["is closed", []],
  ["has made room for another one of its side", [{ ...POSITION, size: 0.5, cTime: 8 }]],
  ["was turned around", [{ ...POSITION, holdSide: "short" as const }]],
  ["is one of another pair", [{ ...POSITION, symbol: "ETHUSDT" }]],
])("no stop is sent when the position that it was for %s", async (_, now) => {
  held = now;
  open();
  await confirm();
  expect(sent).toEqual([]);
  screen.getByText(t("cryptoTrade.err.closePositionChanged"));
});

test("a stop isn't sent any more when the computer has slept over the look at the price", async () => {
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

test("a stop of unclear fate that the price has passed makes room for another one", async () => {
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

test("a typed price is the one that is sent, unless its mark was mistaken for that of the thousands", async () => {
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
});

test("a stop that the exchange doesn't confirm isn't shown as set", async () => {
  onDone.mockClear();
  answer = () => ({ ok: false });
  open();
  await confirm();
  expect(onDone).not.toHaveBeenCalled();
  screen.getByText(t("cryptoTrade.err.exchangeError"));
});

test("a server that broke down over a stop may have set it, whatever it calls its fault", async () => {
  const fault = { status: 500, ok: false, data: { error: "exchange_error" } };
  const positions = { status: 200, ok: true, data: { futures: { positions: [{ ...POSITION, markPrice }] } } };
  installHost({ api: { fetch: async ({ method }) => (method === "POST" ? fault : positions) } });
  open();
  await confirm();
  expect(isLocked()).toBe(true);
  screen.getByText(t("cryptoTrade.err.unknown"));
});

test("only an answer to a question after the change tells the plans for certain", async () => {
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

test("a plan whose side is a guess belongs only to a lone position", () => {
  const short = { ...POSITION, holdSide: "short" } as const;
  const plan = { holdSide: "short", holdSideConfirmed: false } as const;
  expect(matchPositionForPlan(plan, [POSITION])).toBe(POSITION);
  expect(matchPositionForPlan(plan, [POSITION, short])).toBeNull();
  expect(matchPositionForPlan({ ...plan, holdSideConfirmed: true }, [POSITION, short])).toBe(short);
});
