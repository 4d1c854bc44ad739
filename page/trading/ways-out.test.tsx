import { readdirSync, readFileSync } from "node:fs";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult } from "../../src/page-api/types";
import type { ChartOverlayProps } from "../chart/contract";
import { createExchangeRecord } from "../chart/exchange-record";
import type { PriceLine } from "../chart/price-line";
import { CryptoOrders } from "../positions/pending/CryptoOrders";
import { BrokerStore } from "../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../state/server/auth-store";
import { installHost } from "../state/test-host";
import type { Connection } from "../state/types";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { t } from "../texts";
import { toast, watchPlace } from "../ui";
import { ExchangePositionLines } from "./chart-lines/positions/ExchangePositionLines";
import { SpotOrderLines } from "./chart-lines/spot/SpotOrderLines";
import { ChartTrading } from "./chart-trading/ChartTrading";
import type { WayOut } from "./crypto/acts/way-out";
import { MakerToastStack } from "./crypto/maker/MakerToastStack";
import { makerRunKey, recordMakerFailure } from "./crypto/maker/maker-runs";
import { keepRule } from "./crypto/pair/kept-rules";
import { CryptoFormsStore } from "./crypto/panel/crypto-form";
import { startOrderRun } from "./crypto/sending/start-order-run";
import { OrderSizeUnitStore } from "./crypto/size-units";
import { TranchenStore } from "./crypto/tranchen-view-store";
import { CryptoPositionsSection } from "./open-positions/CryptoPositionsSection";
import { TradePanel } from "./TradePanel";

const EXCHANGE = "kraken";
const ACCOUNT: Connection = {
  id: `crypto-${EXCHANGE}`,
  platform: "crypto",
  label: "Kraken",
  broker: "Kraken",
  state: "connected",
  enabled: true,
  local: true,
};
const RULE = { pricePrecision: 2, quantityPrecision: 3, minTradeAmount: 0.001, minTradeUsdt: 5, online: true };

/**
 * Situations in which data is missing, or in which a new order would be rejected. Closing and cancelling must work in
 * all of them. Each function sets up a situation. It may return a function that changes the situation after the data
 * was loaded.
 */
const MEANWHILE: Record<string, () => (() => void) | undefined> = {
  "all data is known": () => undefined,
  "no price is known": () => {
    world.price = null;
    return undefined;
  },
  "the pair's rules come from an earlier read": () => {
    const { online: _, ...kept } = RULE;
    for (const market of ["spot", "futures"] as const) keepRule(EXCHANGE, pair, market, kept);
    world.rule = null;
    return undefined;
  },
  "the pair's rules were never read": () => {
    world.rule = null;
    return undefined;
  },
  "the exchange has suspended the pair": () => {
    world.rule = { ...RULE, online: false };
    return undefined;
  },
  "the lists of orders can't be read": () => () => {
    world.hasLists = false;
  },
  "the server can't reach the exchange": () => {
    world.state = "connecting";
    return () => {
      world.isRead = false;
    };
  },
  "a maker run buys another coin": () => () => buyAsMaker("ETHUSDT"),
  "a maker run buys more of the same coin": () => () => buyAsMaker(pair),
};

const buyAsMaker = (symbol: string) => {
  const order = { market: "futures", symbol, side: "long", action: "open", orderType: "market", size: "1" } as const;
  startOrderRun({ request: { ...order, leverage_acknowledged: true, exchange: EXCHANGE }, pricePrecision: 2 });
};

interface Play {
  view: () => ReactNode;
  /** Opens the notice or dialog that contains the button. */
  open?: () => Promise<void>;
  press: () => Promise<void>;
  /** The name of the situation in which the button is removed, because its notice no longer applies. */
  endsWith?: string;
  /** The only request that must be sent. */
  request: Record<string, unknown>;
}

const CLOSE = { path: "POST order", market: "futures", side: "long", action: "close", size: "0.0125" };

/** All places where a trader can close a position, sell coins or cancel an order. */
const WAYS_OUT: Record<WayOut, Play> = {
  "the order panel's list": {
    view: () => panel("futures"),
    press: async () => {
      await press("radio", "Schliessen");
      await press("button", t("cryptoTrade.closeBtn"));
      await press("button", t("cryptoTrade.closeConfirm"));
    },
    request: CLOSE,
  },
  "the position's row": {
    view: () => <CryptoPositionsSection panelId="positions" exchange={EXCHANGE} connection={account()} />,
    press: async () => {
      await press("button", /^Schliessen: /);
      await press("button", t("positions.kryptoAusfuehren"));
    },
    request: CLOSE,
  },
  "the pill on the chart": {
    view: () => <Chart />,
    press: () => remove("crypto-entry"),
    request: CLOSE,
  },
  "an entry on the chart": {
    view: () => <Chart />,
    press: () => remove("tranche"),
    request: CLOSE,
  },
  "the notice of a run that has ended": {
    view: () => <MakerToastStack />,
    open: async () => {
      act(() => recordMakerFailure(makerRunKey(EXCHANGE, pair, "long"), "refused", "close", "0.0125", "7"));
    },
    endsWith: "a maker run buys more of the same coin",
    press: async () => {
      await press("button", t("makerLauf.sofort"));
      await press("button", t("makerLauf.jaSofort"));
    },
    request: CLOSE,
  },
  "the order panel's sale of coins": {
    view: () => panel("spot"),
    press: async () => {
      await press("radio", t("trade.sell"));
      fireEvent.change(screen.getByRole("textbox", { name: /^Menge/ }), { target: { value: "5.97" } });
      await press("button", /^Order senden/);
    },
    request: { path: "POST order", market: "spot", side: "sell", orderType: "market", size: "5.97" },
  },
  "an order's X on the chart": {
    view: () => <Chart />,
    press: () => remove("futures-o:"),
    request: { path: "DELETE order", orderId: "order" },
  },
  "a stop order's X on the chart": {
    view: () => <Chart />,
    press: () => remove("futures-p:"),
    request: { path: "DELETE plan-order", orderId: "plan" },
  },
  "the X of coins that are offered": {
    view: () => <Chart />,
    press: () => remove("spot-offer"),
    request: { path: "DELETE order", orderId: "offer" },
  },
  "the list of pending orders": {
    view: () => <CryptoOrders panelId="pending" />,
    press: async () => {
      fireEvent.click(
        screen.getAllByRole("button", { name: new RegExp(t("chartOrder.stornierenTitel")) })[0] as HTMLElement,
      );
      await settle();
      await sayYes();
    },
    request: { path: "DELETE order", orderId: "offer" },
  },
  "the position's stops dialog": {
    view: () => <CryptoPositionsSection panelId="positions" exchange={EXCHANGE} connection={account()} />,
    open: () => press("button", "SL/TP"),
    press: async () => {
      await press("button", new RegExp(t("chartOrder.stornierenTitel")));
      await sayYes();
    },
    request: { path: "DELETE order", orderId: "order" },
  },
};

let coins = 0;
/** Each test uses a new pair, because the page remembers data about a pair. */
let pair: string;
let world: {
  price: number | null;
  rule: object | null;
  state: string;
  hasLists: boolean;
  /** False if the exchange accepts orders but can't be read. */
  isRead: boolean;
  /** The maker runs on the server, by id. The value is true while the run is active. */
  runs: Map<string, boolean>;
};
let sent: Record<string, unknown>[];

function serve({ url, method, body }: ApiFetchRequest): ApiFetchResult {
  const { pathname, searchParams } = new URL(url);
  const path = pathname.replace("/api/crypto/trade/", "");
  const ok = (data: object) => ({ status: 200, ok: true, data: { ok: true, exchange: EXCHANGE, ...data } });
  if (path === "maker-nachzieher") return ok(trail((body ?? {}) as Record<string, string>));
  if (method !== "GET") {
    sent.push({ path: `${method} ${path}`, ...Object.fromEntries(searchParams), ...(body as object) });
    return ok({ orderId: "1" });
  }
  const { price, rule, hasLists, isRead } = world;
  const isList = ["orders", "plan-order", "position-tpsl"].includes(path);
  if (!isRead || (isList && !hasLists)) return { status: 502, ok: false, data: { error: "exchange_unreachable" } };
  const market = searchParams.get("market");
  const at = { symbol: pair, status: "live", size: 0.005, filledSize: 0 };
  switch (path) {
    case "meta": {
      if (!rule) return { status: 503, ok: false, data: {} };
      const futures = { marginMode: "isolated", leverage: { long: 10, short: 10 }, availableUsdt: 5000 };
      return ok({ market, symbol: pair, rule, futures });
    }
    case "positions": {
      const size = { size: 0.0125, available: 0.0125, openPriceAvg: 90, ...(price && { markPrice: price }) };
      const position = { symbol: pair, holdSide: "long", leverage: 10, marginMode: "isolated", cTime: "7", ...size };
      const asset = { coin: pair.replace("USDT", ""), available: 5.97, valueUsdt: 597 };
      return ok({ futures: { positions: [position] }, spot: { assets: [asset] } });
    }
    case "orders": {
      const order = { ...at, market, orderType: "limit", side: "sell", price: 110 };
      if (market === "spot") return ok({ orders: [{ ...order, orderId: "offer" }] });
      return ok({ orders: [{ ...order, orderId: "order", tradeSide: "close" }] });
    }
    case "plan-order":
      return ok({ plans: [{ ...at, orderId: "plan", side: "sell", tradeSide: "close", triggerPrice: 80 }] });
    case "position-tpsl":
      return ok({ plans: [] });
    case "einstiege": {
      const entry = { id: "e1", zeitMs: 1, preis: 90, menge: 0.0125, gebuehr: 0 };
      const side = { seite: "long", einstiege: [entry], positionsGroesse: 0.0125, unerklaert: 0 };
      return ok({ seiten: [{ ...side, historieVollstaendig: true }] });
    }
    default:
      return { status: 404, ok: false };
  }
}

function trail({ aktion, id = "", kennung = "" }: Record<string, string>): object {
  const { runs } = world;
  if (aktion) runs.set(aktion === "start" ? kennung : id, aktion === "start");
  const running = { art: "laeuft", orderPreis: 99, anpassungen: 0, seitMs: 0, restMenge: "1" };
  const ended = { art: "beendet", grund: "abbruch", orderOffen: false };
  const auftraege = [...runs].map(([one, laeuft]) => ({
    ...{ id: one, kennung: one, laeuft },
    status: laeuft ? running : ended,
  }));
  return { id: kennung, auftraege };
}

const account = (): Connection => ({ ...ACCOUNT, state: world.state });
const container = document.createElement("div");
let exchangeRecord: ReturnType<typeof createExchangeRecord>;

function Chart() {
  const silent = () => () => {};
  const isConnected = world.state === "connected";
  const chart = {
    panelId: "c1",
    group: "blue",
    symbol: pair.replace("USDT", "USD"),
    digits: 2,
    crypto: { connected: isConnected, exchangeId: EXCHANGE, exchangeName: "Kraken", pair, tier: "verified" },
    hasCandles: true,
    exchangeRecord,
    chartRef: { current: null },
    seriesRef: { current: null },
    containerRef: { current: container },
    barsRef: { current: [] },
    onFrame: silent,
    onPrice: silent,
    requestFrame: () => {},
    refitPriceAxis: () => {},
  } as unknown as ChartOverlayProps;
  return (
    <>
      <ExchangePositionLines {...chart} />
      <ChartTrading {...chart} />
      <SpotOrderLines {...chart} />
    </>
  );
}

/** Presses the X of a line on the chart. */
async function remove(id: string): Promise<void> {
  const lines = Object.values(exchangeRecord.getState().lines).flatMap((shown) => Object.values(shown.lines).flat());
  act(() => (lines as PriceLine[]).find((line) => line.id.startsWith(id))?.onRemove?.());
  await settle();
  await sayYes();
}

/** Confirms the question, if the action asks one. */
async function sayYes(): Promise<void> {
  const names = [t("chartOrder.bestaetigen"), t("cryptoLevelLines.yes")];
  for (const name of names) {
    if (!screen.queryByRole("button", { name })) continue;
    // The other button must not be "Cancel": in English, this could also mean that the order is cancelled.
    screen.getByRole("button", { name: t("makerLauf.nein") });
    await press("button", name);
  }
}

function panel(market: "spot" | "futures"): ReactNode {
  localStorage.setItem("cryptoTrade.markt:trade", market);
  return <TradePanel panelId="trade" />;
}

const settle = (ms = 100) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = async (role: "button" | "radio", name: string | RegExp) => {
  fireEvent.click(screen.getByRole(role, { name }));
  await settle();
};

let endPlace: () => void;
beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  pair = `C${++coins}USDT`;
  world = { price: 100, rule: RULE, state: "connected", hasLists: true, isRead: true, runs: new Map() };
  sent = [];
  exchangeRecord = createExchangeRecord(EXCHANGE, pair);
  installHost({ api: { fetch: async (request) => serve(request) } });
  vi.stubGlobal("fetch", async (url: string) => {
    const { price } = world;
    const isOwn = new URL(url).searchParams.get("symbol") === pair;
    const ticker = { symbol: pair, bidPr: String(price), askPr: String(price), ts: String(Date.now()) };
    return isOwn && price ? Response.json({ code: "00000", data: [ticker] }) : Response.json({}, { status: 400 });
  });
  AuthStore.setState({ authenticated: true, userId: crypto.randomUUID() });
  OrderSizeUnitStore.setState({ units: { [ACCOUNT.id]: "coin" } });
  TranchenStore.getState().setzeAktiv(true);
  setCryptoCatalogue([pair], [pair], EXCHANGE);
  SymbolGroupStore.getState().setGroupSymbol("blue", pair.replace("USDT", "USD"));
  document.body.append(container);
  endPlace = watchPlace("c1", container);
});
afterEach(async () => {
  Object.assign(world, { isRead: true, runs: new Map([...world.runs.keys()].map((id) => [id, false])) });
  if (world.runs.size > 0) await settle(10_000);
  cleanup();
  endPlace();
  BrokerStore.getState().resetBrokerAuswahl();
  clearCryptoCatalogue();
  AuthStore.setState({ authenticated: false, userId: null });
  CryptoFormsStore.setState({ byPanel: new Map() });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("each name of a way out is used by only one place in the code", () => {
  const files = readdirSync("page", { recursive: true, encoding: "utf8" });
  const code = files
    .filter((file) => /(?<!\.test)\.tsx?$/.test(file) && !/(way-out|test-account)\./.test(file))
    .map((file) => readFileSync(`page/${file}`, "utf8"))
    .join();
  for (const name of Object.keys(WAYS_OUT)) expect([name, code.split(`"${name}"`).length - 1]).toEqual([name, 1]);
});

describe.each(Object.entries(WAYS_OUT))("%s", (_, { view, open, press: leave, endsWith, request }) => {
  test.each(Object.entries(MEANWHILE).filter(([name]) => name !== endsWith))("while %s", async (_name, begin) => {
    const goOn = begin();
    const { id: connectionId, broker, platform } = ACCOUNT;
    BrokerStore.getState().setConnections([account()]);
    BrokerStore.getState().setBinding(pair.replace("USDT", "USD"), { connectionId, broker, platform });
    render(view());
    await settle(7000);
    await open?.();
    goOn?.();
    await settle(12_000);
    await leave();
    expect(sent).toEqual([expect.objectContaining({ ...request, symbol: pair })]);
  });
});
