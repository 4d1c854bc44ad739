import { act, cleanup, fireEvent, render, renderHook, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../src/page-api/types";
import type { ChartCrypto, ChartOverlayProps } from "../../chart/contract";
import { createExchangeRecord } from "../../chart/exchange-record";
import type { PriceLine } from "../../chart/price-line";
import { FakeSocket } from "../../feeds/lines/fake-socket";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../state/server/auth-store";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { reloadPersistedStores } from "../../state/storage/create-store";
import { installHost, serverOf } from "../../state/test-host";
import { forgetPanel } from "../../state/trade-route/forget-panel";
import { useOpenTicket } from "../../state/trade-route/open-tickets";
import { sendEvent } from "../../state/window-events";
import { t } from "../../texts";
import { Toaster, toast, watchPlace } from "../../ui";
import { ExchangePositionLines } from "../chart-lines/positions/ExchangePositionLines";
import { CommandsStore } from "../commands/running-commands";
import { dispatchCloseRequest } from "../crypto/acts/close-requests";
import { ASKER } from "../crypto/acts/test-account";
import { RunsStore } from "../crypto/maker/maker-runs";
import { MakerEntryStore } from "../crypto/maker-store";
import { keepRule } from "../crypto/pair/kept-rules";
import { leverageAckKey, setLeverageAcknowledged } from "../crypto/risk/risk-acknowledgements";
import { OrderSizeUnitStore } from "../crypto/size-units";
import { CloseQuestion } from "../open-positions/CloseQuestion";
import { ChartTrading } from "./ChartTrading";
import { PositionStops } from "./PositionStops";
import { useChartHandelPrefs } from "./prefs-store";

const TRADE = "/api/crypto/trade";
const RULE = {
  pricePrecision: 1,
  quantityPrecision: 3,
  minTradeAmount: 0.001,
  minTradeUsdt: 5,
  sizeStep: "0.001",
  online: true,
};
const LONG = { symbol: "BTCUSDT", holdSide: "long", size: 0.3, available: 0.3, cTime: 5 } as CryptoPosition;
const CLOSE = { exchange: "bitget", symbol: "BTCUSDT", holdSide: "long", cTime: 5 } as const;

let quote: Record<string, string> | null;
let exchange: {
  meta: object | null;
  /** The open orders, or the HTTP status of the error when they are read. */
  orders: object[] | number;
  plans: object[];
  fails: number | null;
  /** The final status of an order, or null if the exchange doesn't report the status. */
  status: string | null;
  /** The mark price of the open position. */
  markPrice?: number;
  /** If set, the answer to a new stop waits for this promise. */
  stopAnswer?: Promise<void>;
};
let sent: { path: string; body: Record<string, unknown> }[];
const orders = () => sent.filter(({ path }) => path.startsWith("POST"));

function serve() {
  const change = ({ method, url, body }: ApiFetchRequest) => {
    sent.push({
      path: `${method} ${new URL(url).pathname.slice(TRADE.length)}`,
      body: body as Record<string, unknown>,
    });
    if (exchange.fails) throw exchange.fails;
    return { ok: true, orderId: "9", clientOid: "c9" };
  };
  const list = (answer: () => object) => (request: ApiFetchRequest) =>
    request.method === "GET" ? answer() : change(request);
  const plans = list(() => ({ ok: true, exchange: "bitget", plans: exchange.plans }));
  return serverOf({
    [`${TRADE}/meta`]: () => exchange.meta,
    [`${TRADE}/orders`]: () => {
      if (typeof exchange.orders === "number") throw exchange.orders;
      return { ok: true, exchange: "bitget", orders: exchange.orders };
    },
    [`${TRADE}/plan-order`]: async (request) => {
      const answer = plans(request);
      if (request.method === "POST") await exchange.stopAnswer;
      return answer;
    },
    [`${TRADE}/order`]: change,
    [`${TRADE}/order-info`]: () => {
      if (!exchange.status) throw 404;
      return { found: true, orderId: "9", status: exchange.status, gefuellteMenge: 1 };
    },
    [`${TRADE}/positions`]: () => ({
      ok: true,
      futures: { positions: [{ ...LONG, openPriceAvg: 25_000, markPrice: exchange.markPrice }] },
    }),
  });
}

const record = createExchangeRecord("bitget", "BTCUSDT");
const crypto: ChartCrypto = {
  connected: true,
  exchangeId: "bitget",
  exchangeName: "Bitget",
  pair: "BTCUSDT",
  tier: "verified",
};
const silent = () => () => {};
const container = document.createElement("div");
const chart = {
  panelId: "c1",
  symbol: "BTCUSD",
  crypto,
  hasCandles: true,
  exchangeRecord: record,
  chartRef: { current: null },
  containerRef: { current: container },
  // The price of a stream that has ended. No order may be calculated with this price.
  barsRef: { current: [{ time: 1, open: 1, high: 1, low: 1, close: 20_000 }] },
  onFrame: silent,
  onPrice: silent,
  refitPriceAxis: () => {},
} as unknown as ChartOverlayProps;

const settle = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = async (name: string | RegExp) => {
  act(() => void fireEvent.click(screen.getByRole("button", { name })));
  await settle();
};
const type = (text: string) =>
  act(() => void fireEvent.change(screen.getAllByRole("textbox")[0] as HTMLElement, { target: { value: text } }));
const told = () => toast.list().map(({ text }) => text);
const line = (id: string): PriceLine | undefined =>
  Object.values(record.getState().lines)
    .flatMap(({ lines }) => [...(lines.futuresOrders ?? []), ...(lines.draft ?? [])])
    .find((one) => one.id === `futures-${id}`);

async function show(patch: Partial<ChartCrypto> = {}) {
  const view = render(<ChartTrading {...chart} crypto={{ ...crypto, ...patch }} />);
  await settle();
  return view;
}

let endPlace: () => void;
beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  reloadPersistedStores();
  const futures = {
    marginMode: "isolated",
    leverage: { long: 10, short: 10 },
    maxOpenUsdt: 1000,
    usdtEquity: 1000,
  };
  exchange = {
    meta: { market: "futures", symbol: "BTCUSDT", exchange: "bitget", rule: RULE, futures },
    orders: [],
    plans: [],
    fails: null,
    status: null,
  };
  sent = [];
  quote = { bidPr: "24999", askPr: "25001" };
  vi.stubGlobal("fetch", async () =>
    Response.json({
      code: "00000",
      requestTime: Date.now(),
      data: quote ? [{ symbol: "BTCUSDT", ...quote, ts: `${Date.now()}` }] : [],
    }),
  );
  vi.stubGlobal(
    "WebSocket",
    class {
      close() {}
    },
  );
  installHost({ api: { fetch: serve().fetch } });
  AuthStore.setState({ authenticated: true, userId: "u1" });
  setLeverageAcknowledged(true, leverageAckKey("u1", "bitget") ?? "");
  setCryptoCatalogue([], ["BTCUSDT"], "bitget");
  record.setState({ positions: [LONG] });
  OrderSizeUnitStore.getState().setUnit("crypto-bitget", "usd");
  useChartHandelPrefs.getState().setze({ fragen: false });
  document.body.append(container);
  endPlace = watchPlace("c1", container);
});
afterEach(() => {
  cleanup();
  endPlace();
  clearCryptoCatalogue();
  for (const { id } of toast.list()) toast.dismiss(id);
  RunsStore.setState({ runs: {} });
  MakerEntryStore.getState().zurueck();
  CommandsStore.setState(CommandsStore.getInitialState());
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("one press sends one order of the shown size, and a large order asks first", async () => {
  await show();
  type("50");
  await press("Kaufen");
  expect(orders()).toMatchObject([{ body: { side: "long", action: "open", orderType: "market", size: "0.02" } }]);
  type("600");
  await press("Verkaufen");
  expect(orders()).toHaveLength(1);
  screen.getByText(/Short 0\.24 BTCUSDT/);
  await press(t("chartOrder.bestaetigen"));
  expect(orders()[1]?.body).toMatchObject({ side: "short", size: "0.24" });
  type("1100");
  await press("Kaufen");
  expect(told().join()).toContain("grösser als dein verfügbares Guthaben");
  expect(orders()).toHaveLength(2);
});

test.each([
  ["order", "Long 0.02 zum Marktpreis gesendet.", () => press("Kaufen")],
  [
    "limit order that follows the price",
    "Long 0.02 günstig gestartet",
    async () => {
      await press(t("chartHandel.einstellungen"));
      await press(/Kaufen günstig/);
    },
  ],
  ["close", "BTCUSDT Long: 0.3 geschlossen", async () => void act(() => dispatchCloseRequest(CLOSE, ASKER))],
])(
  "if the chart is hidden after a press, the message over the page names the pair and the exchange: %s",
  async (_, text, send) => {
    exchange.status = "filled";
    render(<Toaster label="" closeLabel="" />);
    await show();
    type("50");
    await send();
    await settle();
    act(endPlace);
    expect(screen.getByRole("status").textContent).toContain(`BTCUSDT · bitget${text}`);
  },
);

test("while the order panel trades spot, the first press asks, and the question names futures and leverage", async () => {
  const ticket = { panelId: "t", symbol: "BTCUSD", account: "crypto-bitget", market: "spot" } as const;
  renderHook(() => useOpenTicket(ticket));
  await show();
  screen.getByText("Bitget · Futures 10×");
  type("50");
  await press("Kaufen");
  expect(orders()).toEqual([]);
  screen.getByText(/auf Bitget · Futures 10× eröffnen/);
  await press(t("chartOrder.bestaetigen"));
  await press("Kaufen");
  expect(orders()).toHaveLength(2);
  forgetPanel("t");
});

test("a stop can't be moved past the current price, and is changed in a list if there are no candles", async () => {
  const stop = { ...CLOSE, orderId: "7", side: "sell", tradeSide: "close", size: "0.3", triggerPrice: 24_000 };
  exchange.plans = [stop];
  const view = await show();
  act(() => line("p:7")?.onDragEnd?.(25_100));
  expect(told()).toEqual([t("cryptoTrade.err.triggerPassed", { trigger: 25_100, price: 25_000 })]);
  expect(screen.queryByRole("region", { name: t("chartOrder.wartend") })).toBeNull();

  view.rerender(<ChartTrading {...chart} crypto={crypto} hasCandles={false} />);
  const list = within(screen.getByRole("region", { name: t("chartOrder.wartend") }));
  act(() => void fireEvent.change(list.getByRole("textbox"), { target: { value: "24100" } }));
  act(() => void fireEvent.click(list.getByRole("button", { name: t("chartOrder.preisAendern") })));
  await press(t("chartOrder.bestaetigen"));
  expect(orders()).toMatchObject([{ body: { triggerPrice: "24100" } }]);
  exchange.plans = [{ ...stop, orderId: "8" }];
  await settle(10_100);
  await press(new RegExp(`^${t("chartOrder.planLoeschenTitel")}: `));
  await press(t("cryptoLevelLines.yes"));
  expect(sent.map(({ path }) => path)).toEqual(["POST /plan-order", "DELETE /plan-order", "DELETE /plan-order"]);
});

test("a moved stop keeps the distance of its limit price, and unreadable stops are reported", async () => {
  const stop = { ...CLOSE, orderId: "7", side: "sell", tradeSide: "close", size: "0.3", orderType: "limit" };
  exchange.plans = [{ ...stop, triggerPrice: 24_000.1, executePrice: 23_500.4 }];
  await show();
  act(() => line("p:7")?.onDragEnd?.(24_100.2));
  await press(t("chartOrder.bestaetigen"));
  expect(orders()).toMatchObject([{ body: { triggerPrice: "24100.2", executePrice: "23600.5" } }]);
  expect(screen.queryByText(t("chartOrder.bestandFehler"))).toBeNull();
  exchange.plans = null as never;
  await settle(10_100);
  screen.getByText(t("chartOrder.bestandFehler"));
});

test.each([
  ["its price changes", () => line("draft")?.onDrag?.(27_000)],
  ["its amount changes", () => type("60")],
  [
    "its execution changes",
    () => fireEvent.change(screen.getByLabelText(t("chartOrder.ausfuehrungTitel")), { target: { value: "1" } }),
  ],
  ["it is dropped", () => line("draft")?.onRemove?.()],
  ["another one is begun", () => sendEvent("brantel:chart-order", { panelId: "c1", seite: "short", preis: 26_000 })],
  [
    "it must be confirmed again",
    () => fireEvent.click(screen.getByRole("button", { name: t("chartOrder.stopSetzen") })),
  ],
  ["a quick trade must be confirmed", () => fireEvent.click(screen.getByRole("button", { name: "Kaufen" }))],
])("after a lost answer, the question about sending another order goes when %s", async (_, change) => {
  useChartHandelPrefs.getState().setze({ fragen: true });
  await show();
  type("50");
  const place = async () => {
    act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "long", preis: 26_000 }));
    await press(t("chartOrder.stopSetzen"));
    await press(t("chartOrder.bestaetigen"));
    await settle(6000);
  };
  const isAsked = () => told().join().includes("Trotzdem");
  exchange.fails = 502;
  await place();
  await place();
  expect(isAsked()).toBe(true);
  act(() => void change());
  expect(isAsked()).toBe(false);
});

test("an order whose price or amount changes during the question is asked about again, with the new values", async () => {
  await show();
  type("50");
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "long", preis: 24_000 }));
  const ask = () => press(t("chartOrder.setzen"));
  const isAsked = () => screen.queryByRole("button", { name: t("chartOrder.bestaetigen") }) !== null;
  await ask();
  expect(isAsked()).toBe(true);
  act(() => line("draft")?.onDrag?.(23_000));
  expect(isAsked()).toBe(false);
  await ask();
  type("60");
  expect(isAsked()).toBe(false);
  await ask();
  await press(t("chartOrder.bestaetigen"));
  expect(orders()).toMatchObject([{ body: { price: "23000", size: "0.026" } }]);
});

test("without candles, an order isn't placed while another price for it is typed, but not applied", async () => {
  const view = await show();
  view.rerender(<ChartTrading {...chart} crypto={crypto} hasCandles={false} />);
  type("50");
  const begin = (preis: number) => act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "long", preis }));
  const list = within(screen.getByRole("region", { name: t("chartOrder.wartend") }));
  const typePrice = () => act(() => void fireEvent.change(list.getByRole("textbox"), { target: { value: "23000" } }));
  const isOff = () => screen.getByRole<HTMLButtonElement>("button", { name: t("chartOrder.setzen") }).disabled;
  begin(24_000);
  typePrice();
  screen.getByText(t("chart.tpsl.otherPriceTyped"));
  expect(isOff()).toBe(true);
  // The typed price wasn't for the next order.
  begin(24_500);
  expect(isOff()).toBe(false);
  typePrice();
  act(() => void fireEvent.keyDown(list.getByRole("textbox"), { key: "Enter" }));
  await press(t("chartOrder.setzen"));
  await press(t("chartOrder.bestaetigen"));
  expect(orders()).toMatchObject([{ body: { price: "23000" } }]);
});

test("without a current price nothing is sent, and no stop becomes a limit order", async () => {
  await show();
  type("50");
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 24_000 }));
  await settle();
  screen.getByRole("button", { name: t("chartOrder.stopSetzen") });
  quote = null;
  await settle(10_000);
  expect(screen.getByRole("button", { name: t("chartOrder.setzen") })).toHaveProperty("disabled", true);
  await press("Kaufen");
  expect(told()).toEqual([t("trade.priceWaiting")]);
  expect(orders()).toEqual([]);
});

test("a stop can be set and moved with the position's mark price and with stored rules", async () => {
  quote = null;
  exchange.markPrice = 25_000;
  exchange.meta = null;
  const { online: _, ...kept } = RULE;
  keepRule("bitget", "BTCUSDT", "futures", kept);
  exchange.plans = [{ ...CLOSE, orderId: "7", side: "sell", tradeSide: "close", size: "0.3", triggerPrice: 24_000 }];
  await show();
  act(() => line("p:7")?.onDragEnd?.(24_100));
  await press(t("chartOrder.bestaetigen"));
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 23_000 }));
  await settle();
  await press(t("chartOrder.stopSetzen"));
  await press(t("chartOrder.bestaetigen"));
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 26_000 }));
  await settle();
  await press(t("chartOrder.setzen"));
  await press(t("chartOrder.bestaetigen"));
  const set = orders().map(({ body }) => body.triggerPrice ?? body.price);
  expect([set, told()]).toEqual([["24100", "23000", "26000"], expect.anything()]);
});

test.each([
  ["price", { bidPr: "24999", askPr: "25001" }],
  ["mark price", { markPrice: "25000" }],
])("a press right after the computer slept doesn't use the old %s", async (_, known) => {
  quote = known;
  await show();
  type("50");
  await settle(12_000);
  await press("Kaufen");
  expect(sent).toHaveLength(1);
  // The timers slept, too, so the old price hasn't been removed yet.
  vi.setSystemTime(Date.now() + 3_600_000);
  act(() => void fireEvent.click(screen.getByRole("button", { name: "Kaufen" })));
  expect(told()).toContain(t("trade.priceWaiting"));
  await settle();
  expect(orders()).toHaveLength(1);
});

test("the draft of a closing order takes the position that becomes known first, and no later one", async () => {
  record.setState({ positions: null });
  await show();
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 26_000 }));
  await settle();
  act(() => record.setState({ positions: [LONG] }));
  await press(t("chartOrder.setzen"));
  await press(t("chartOrder.bestaetigen"));
  expect(orders()).toMatchObject([{ body: { side: "long", action: "close", size: "0.15", price: "26000" } }]);

  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 26_000 }));
  act(() => record.setState({ positions: [{ ...LONG, cTime: 6 }] }));
  await settle();
  expect(screen.getByRole("button", { name: t("chartOrder.setzen") })).toHaveProperty("disabled", true);
});

test("the price of the last trade, not the mark price, decides whether a draft is a limit order or a stop", async () => {
  vi.stubGlobal("WebSocket", FakeSocket);
  await show();
  const prices = { instId: "BTCUSDT", markPrice: "24950", lastPr: "25050", ts: `${Date.now()}` };
  const arg = { instType: "USDT-FUTURES", channel: "ticker", instId: "BTCUSDT" };
  act(() => {
    FakeSocket.last.open();
    FakeSocket.last.push({ arg, data: [prices], ts: Date.now() });
    sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 25_000 });
  });
  await settle(1000);
  screen.getByRole("button", { name: t("chartOrder.stopSetzen") });
});

test("the draft of a stop is rounded when the pair's rule is known, and sent at the shown price", async () => {
  const { meta } = exchange;
  exchange.meta = null;
  await show();
  type("50");
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "long", preis: 26_000.08 }));
  expect(line("draft")).toMatchObject({ price: 26_000.08 });
  exchange.meta = meta;
  await settle(10_100);
  expect(line("draft")).toMatchObject({ price: 26_000.1 });
  await press(t("chartOrder.stopSetzen"));
  await press(t("chartOrder.bestaetigen"));
  expect(orders()).toMatchObject([{ body: { triggerPrice: "26000.1" } }]);
});

test("an account that can't be read opens no positions, but can close them", async () => {
  await show();
  type("50");
  exchange.meta = null;
  await settle(10_100);
  expect(screen.getByRole("button", { name: "Kaufen" })).toHaveProperty("disabled", true);
  expect(orders()).toEqual([]);
  act(() => dispatchCloseRequest(CLOSE, ASKER));
  await settle();
  expect(orders()).toMatchObject([{ body: { action: "close", size: "0.3" } }]);
});

test.each([
  ["is suspended", () => ({ ...exchange.meta, rule: { ...RULE, online: false } })],
  ["isn't listed any more", () => ({ ok: false, error: "unknown_symbol" })],
])("a position of a pair that %s is closed at the market price instead of by a maker run", async (_, meta) => {
  MakerEntryStore.getState().setze({ aktivSchliessen: true });
  await show();
  exchange.meta = meta();
  await settle(10_100);
  act(() => dispatchCloseRequest(CLOSE, ASKER));
  await settle();
  expect(orders()).toMatchObject([
    { path: "POST /order", body: { action: "close", orderType: "market", size: "0.3" } },
  ]);
});

test("changing the unit withdraws a question about an amount, but not a question about cancelling", async () => {
  exchange.orders = [
    { ...CLOSE, orderId: "7", market: "futures", orderType: "limit", side: "buy", price: 24_000, size: 1 },
  ];
  await show();
  type("50");
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "long", preis: 24_500.04 }));
  expect(line("draft")).toMatchObject({ price: 24_500, source: "draft" });
  await press(t("chartOrder.setzen"));
  screen.getByText(/24500.0 auf Bitget setzen/);
  act(() => OrderSizeUnitStore.getState().setUnit("crypto-bitget", "coin"));
  expect(screen.queryByText(/auf Bitget setzen/)).toBeNull();

  act(() => line("o:7")?.onRemove?.());
  act(() => OrderSizeUnitStore.getState().setUnit("crypto-bitget", "usd"));
  exchange.meta = null;
  await settle(10_100);
  await press(t("cryptoLevelLines.yes"));
  expect(sent).toMatchObject([{ path: "DELETE /order" }]);
});

test("closing on a community exchange asks only about that exchange, and a refusal is noted", async () => {
  setLeverageAcknowledged(false);
  render(<ExchangePositionLines {...chart} digits={1} crypto={{ ...crypto, tier: "community" }} />);
  await settle();
  const pressX = () => act(() => record.getState().lines.positions?.lines.cryptoEntries?.[0]?.onRemove?.());
  pressX();
  await press(t("cryptoTrade.communityAck.cancel"));
  const ends = Object.values(RunsStore.getState().runs).map(({ key, outcome }) => [key, outcome?.text]);
  expect(ends).toEqual([["bitget|BTCUSDT|long", t("chartHandel.abgebrochen")]]);

  pressX();
  act(() => void fireEvent.click(screen.getByLabelText(t("cryptoTrade.communityAck.checkbox"))));
  await press(t("cryptoTrade.communityAck.confirm"));
  const acknowledged = { unverified_acknowledged: true, leverage_acknowledged: true };
  expect(orders()).toMatchObject([{ body: { action: "close", side: "long", size: "0.3", ...acknowledged } }]);
});

test("a margin in USD isn't sent if the leverage has changed since the size was calculated", async () => {
  await show();
  type("50");
  const { futures, ...rest } = exchange.meta as { futures: object };
  exchange.meta = { ...rest, futures: { ...futures, leverage: { long: 2, short: 2 } } };
  await press("Kaufen");
  expect([orders(), told()]).toEqual([[], [t("cryptoTrade.err.leverageChanged")]]);
});

test("a margin in USD isn't sent if the price has changed while the user read about the risks", async () => {
  setLeverageAcknowledged(false);
  await show();
  type("50");
  const accept = async () => {
    act(() => void fireEvent.click(screen.getByLabelText(t("cryptoTrade.ack.checkbox"))));
    await press(t("cryptoTrade.ack.confirm"));
  };
  await press("Kaufen");
  quote = { bidPr: "12499", askPr: "12501" };
  await settle(12_000);
  await accept();
  expect([orders(), told()]).toEqual([[], [t("trade.ticketChanged")]]);
  await press("Kaufen");
  expect(orders()).toMatchObject([{ body: { size: "0.04" } }]);
});

test("a lost answer doesn't withdraw the question about an order, but a changed leverage does", async () => {
  useChartHandelPrefs.getState().setze({ fragen: true });
  await show();
  type("50");
  await press("Kaufen");
  const asked = () => screen.queryByRole("button", { name: t("chartOrder.bestaetigen") }) !== null;
  const { futures, ...rest } = exchange.meta as { futures: object };
  const known = exchange.meta;
  exchange.meta = null;
  await settle(10_000);
  expect([asked(), told()]).toEqual([true, []]);
  exchange.meta = known;
  await settle(10_000);
  expect([asked(), told()]).toEqual([true, []]);
  exchange.meta = null;
  await settle(10_000);
  exchange.meta = { ...rest, futures: { ...futures, leverage: { long: 2, short: 2 } } };
  await settle(10_000);
  expect([asked(), told()]).toEqual([false, [t("cryptoTrade.err.leverageChanged")]]);
});

test("a position can be closed while the chart is still sending a stop for it", async () => {
  await show();
  let answer = () => {};
  exchange.stopAnswer = new Promise((resolve) => {
    answer = () => resolve();
  });
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 24_000 }));
  await settle();
  await press(t("chartOrder.stopSetzen"));
  await press(t("chartOrder.bestaetigen"));
  expect(orders().map(({ path }) => path)).toEqual(["POST /plan-order"]);
  act(() => dispatchCloseRequest(CLOSE, ASKER));
  await settle();
  expect(orders().map(({ path }) => path)).toEqual(["POST /plan-order", "POST /order"]);
  answer();
  await settle();
});

test("the draft for closing a position doesn't apply to the next position on the same side", async () => {
  await show();
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 24_000 }));
  await settle();
  const set = () => screen.getByRole("button", { name: /setzen/i });
  expect(set()).toHaveProperty("disabled", false);
  act(() => record.setState({ positions: [{ ...LONG, cTime: "later" }] }));
  expect(set()).toHaveProperty("disabled", true);
  // The same applies after the question was shown.
  act(() => record.setState({ positions: [LONG] }));
  fireEvent.click(set());
  act(() => record.setState({ positions: [{ ...LONG, cTime: "later" }] }));
  await press(t("chartOrder.bestaetigen"));
  expect([orders(), told()]).toEqual([[], [t("chartHandel.positionGeaendert")]]);
});

test("right after half of a position was closed, 50 % is half of the rest everywhere, even if the list is late", async () => {
  exchange.status = "filled";
  await show();
  act(() => dispatchCloseRequest({ ...CLOSE, menge: "0.15" }, ASKER));
  await settle();
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 26_000 }));
  await press(t("chartOrder.setzen"));
  await press(t("chartOrder.bestaetigen"));
  expect(orders().map(({ body }) => body.size)).toEqual(["0.15", "0.075"]);

  const place = { panelId: "c1", exchange: "bitget", position: LONG };
  const question = render(<CloseQuestion {...place} share={0.5} gates={ASKER.gates} onDone={() => {}} />);
  expect(question.getByRole("alert").textContent).toMatch(/^50 % schliessen: 0.075 /);
  render(<PositionStops {...place} onClose={() => {}} />);
  await settle();
  fireEvent.click(screen.getByRole("radio", { name: "50 %" }));
  expect(screen.getByRole("dialog").textContent).toContain(`${t("chart.tpsl.qtyLabel")}0.075`);
});

test("closing a position is never reported as failed if the answer was lost", async () => {
  await show();
  exchange.fails = 502;
  act(() => dispatchCloseRequest(CLOSE, ASKER));
  await settle(5000);
  expect(told().join()).toContain(t("cryptoTrade.err.closeOutcomeUnclear"));
  expect(RunsStore.getState().runs).toEqual({});
  const before = orders().length;
  act(() => dispatchCloseRequest(CLOSE, ASKER));
  await settle();
  expect([orders().length, told().at(-1)]).toEqual([before, expect.stringContaining("Trotzdem")]);
});

const WAITING = {
  ...CLOSE,
  orderId: "7",
  market: "futures",
  orderType: "limit",
  side: "buy",
  price: 24_000,
  size: 1,
  filledSize: 0,
} as const;

test("orders that can't be read any more stay on the chart, dimmed, and can be cancelled but not moved", async () => {
  exchange.orders = [WAITING];
  exchange.plans = [{ ...CLOSE, orderId: "8", side: "sell", tradeSide: "close", size: "0.3", triggerPrice: 24_000 }];
  await show();
  const marks = () => ["o:7", "p:8"].map((id) => [line(id)?.dim ?? false, line(id)?.draggable]);
  expect(marks()).toEqual([
    [false, true],
    [false, true],
  ]);
  const onLine = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  exchange.orders = 502;
  exchange.plans = null as never;
  await settle(12_000);
  onLine.mockRestore();
  expect(marks()).toEqual([
    [true, false],
    [true, false],
  ]);
  screen.getByText(t("chartOrder.bestandFehler"));
  for (const id of ["o:7", "p:8"]) {
    act(() => line(id)?.onRemove?.());
    await press(t("cryptoLevelLines.yes"));
  }
  expect(sent.map(({ path }) => path)).toEqual(["DELETE /order", "DELETE /plan-order"]);
});

test.each([
  ["the rest is too small", 0.9995, true, "tooSmall"],
  ["the pair is suspended", 0, false, "symbolNotTradeable"],
])(
  "an order stays unchanged if the exchange would reject the moved order: %s",
  async (_, filledSize, online, fault) => {
    exchange.orders = [{ ...WAITING, filledSize }];
    exchange.meta = { ...exchange.meta, rule: { ...RULE, online } };
    await show();
    expect(screen.getByRole("button", { name: "Kaufen" })).toHaveProperty("disabled", !online);
    act(() => line("o:7")?.onDragEnd?.(24_100));
    await press(t("chartOrder.bestaetigen"));
    expect(sent).toEqual([]);
    expect(told()).toEqual([t(`cryptoTrade.err.${fault}`)]);
  },
);

describe("a limit order that is moved to the other side of the market price", () => {
  const question = () => screen.getByRole("region", { name: t("chartOrder.bestaetigen") }).textContent;
  const drag = (to: number) => act(() => line("o:7")?.onDragEnd?.(to));
  beforeEach(async () => {
    exchange.orders = [WAITING];
    await show();
  });

  test("is filled at once, as the question says", async () => {
    drag(24_900);
    expect(question()).not.toContain(t("chartOrder.sofort"));
    drag(25_100);
    expect(question()).toContain(t("chartOrder.sofort"));
    exchange.status = "filled";
    await press(t("chartOrder.bestaetigen"));
    await settle(4000);
    expect(orders()).toMatchObject([{ body: { price: "25100" } }]);
    expect(told()).toEqual([t("trade.ranAtOnce", { command: "Long 1 BTCUSDT · bitget" })]);
  });

  test("causes a second question if the price reached the order while the first question was open", async () => {
    drag(24_900);
    quote = { bidPr: "24799", askPr: "24801" };
    await settle(4000);
    await press(t("chartOrder.bestaetigen"));
    expect([sent, question()]).toEqual([[], expect.stringContaining(t("chartOrder.sofort"))]);
    await press(t("chartOrder.bestaetigen"));
    await settle(4000);
    expect(orders()).toMatchObject([{ body: { price: "24900" } }]);
  });

  test("may be filled at once if the price is unknown", async () => {
    quote = null;
    await settle(4000);
    drag(25_100);
    expect(question()).toContain(t("chartOrder.vielleichtSofort"));
  });
});

test("the chart says that there are no positions only if the exchange has said so", async () => {
  record.setState({ positions: null });
  await show();
  act(() => sendEvent("brantel:chart-order", { panelId: "c1", seite: "schliessen", preis: 26_000 }));
  expect(screen.queryByText(t("chartOrder.keinePosition"))).toBeNull();
  act(() => record.setState({ positions: [] }));
  screen.getByText(t("chartOrder.keinePosition"));
});

test("the liquidation prices stay below the account's name, wherever the chart's width puts it", async () => {
  const reports = new Map<Element, () => void>();
  class Observer extends ResizeObserver {
    constructor(private readonly _report: () => void) {
      super(_report);
    }
    override observe(element: Element) {
      reports.set(element, this._report);
    }
  }
  vi.stubGlobal("ResizeObserver", Observer);
  const width = vi.spyOn(HTMLElement.prototype, "offsetWidth", "get");
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(20);
  vi.spyOn(HTMLElement.prototype, "offsetTop", "get").mockImplementation(function (this: HTMLElement) {
    return this.matches("small") && !this.parentElement?.querySelector("input") ? 30 : 0;
  });
  await show();
  const bar = screen.getByRole("button", { name: "Kaufen" }).parentElement?.parentElement as HTMLElement;
  const roomAt = (px: number) => {
    width.mockReturnValue(px);
    act(() => reports.get(bar.parentElement as HTMLElement)?.());
    // The corner keeps its height, because the value of a typed amount is always below the buttons.
    act(() => reports.get(bar)?.());
    return document.body.style.getPropertyValue("--top-buttons");
  };
  expect([800, 400].map(roomAt)).toEqual(["20px", "50px"]);
});
