import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult } from "../../src/page-api/types";
import type { ChartOverlayProps } from "../chart/contract";
import { createExchangeRecord } from "../chart/exchange-record";
import type { PriceLine } from "../chart/price-line";
import { BrokerStore } from "../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../state/server/auth-store";
import { installHost } from "../state/test-host";
import type { Connection } from "../state/types";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { t } from "../texts";
import { toast, watchPlace } from "../ui";
import { ExchangePositionLines } from "./chart-lines/positions/ExchangePositionLines";
import { ChartTrading } from "./chart-trading/ChartTrading";
import { keepRule } from "./crypto/pair/kept-rules";
import { CryptoFormsStore } from "./crypto/panel/crypto-form";
import { OrderSizeUnitStore } from "./crypto/size-units";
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

/** What is unknown, or stands against an order that would put more at risk. */
const LACKS = {
  nothing: () => {},
  "a price": () => {
    world.price = null;
  },
  "rules of this session": () => {
    for (const market of ["spot", "futures"] as const) {
      const { online: _, ...kept } = RULE;
      keepRule(EXCHANGE, pair, market, kept);
    }
    world.rule = null;
  },
  "rules at all": () => {
    world.rule = null;
  },
  "a pair that takes orders": () => {
    world.rule = { ...RULE, online: false };
  },
  "an exchange that the server reaches": () => {
    world.state = "connecting";
  },
};

interface Play {
  view: () => ReactNode;
  press: () => Promise<void>;
  /** The one request that must leave. */
  order: Record<string, unknown>;
}

const CLOSE = { market: "futures", side: "long", action: "close", orderType: "market", size: "0.0125" };

const WAYS_OUT: Record<string, Play> = {
  "the order panel's list": {
    view: () => panel("futures"),
    press: async () => {
      await press("radio", "Schliessen");
      await press("button", t("cryptoTrade.closeBtn"));
      await press("button", t("cryptoTrade.closeConfirm"));
    },
    order: CLOSE,
  },
  "the position's row": {
    view: () => <CryptoPositionsSection panelId="positions" exchange={EXCHANGE} connection={account()} />,
    press: async () => {
      await press("button", t("positions.close"));
      await press("button", t("positions.kryptoAusfuehren"));
    },
    order: CLOSE,
  },
  "the pill on the chart": {
    view: () => <Chart />,
    press: async () => {
      act(() => lineOf("crypto-entry")?.onRemove?.());
      await settle();
    },
    order: CLOSE,
  },
  "the order panel's sale of coins": {
    view: () => panel("spot"),
    press: async () => {
      await press("radio", t("trade.sell"));
      fireEvent.change(screen.getByRole("textbox", { name: /^Menge/ }), { target: { value: "5.97" } });
      await press("button", /^Order senden/);
    },
    order: { market: "spot", side: "sell", orderType: "market", size: "5.97" },
  },
};

let coins = 0;
/** Each has its own: what is known of one is known of no other. */
let pair: string;
let world: { price: number | null; rule: object | null; state: string };
let sent: { path: string; body: unknown }[];

function serve({ url, method, body }: ApiFetchRequest): ApiFetchResult {
  const { pathname, searchParams } = new URL(url);
  const path = pathname.replace("/api/crypto/trade/", "");
  const ok = (data: object) => ({ status: 200, ok: true, data: { ok: true, exchange: EXCHANGE, ...data } });
  if (method !== "GET") {
    sent.push({ path: `${method} ${path}`, body });
    return ok({ orderId: "1" });
  }
  const { price, rule } = world;
  if (path === "meta") {
    if (!rule) return { status: 503, ok: false, data: {} };
    const futures = { marginMode: "isolated", leverage: { long: 10, short: 10 }, availableUsdt: 5000 };
    return ok({ market: searchParams.get("market"), symbol: pair, rule, futures });
  }
  if (path === "positions") {
    const size = { size: 0.0125, available: 0.0125, openPriceAvg: 90, ...(price && { markPrice: price }) };
    const position = { symbol: pair, holdSide: "long", leverage: 10, marginMode: "isolated", cTime: "7", ...size };
    const asset = { coin: pair.replace("USDT", ""), available: 5.97, valueUsdt: 597 };
    return ok({ futures: { positions: [position] }, spot: { assets: [asset] } });
  }
  if (path === "orders") return ok({ orders: [] });
  if (path === "plan-order" || path === "position-tpsl") return ok({ plans: [] });
  return { status: 404, ok: false };
}

const account = (): Connection => ({ ...ACCOUNT, state: world.state });
const container = document.createElement("div");
const record = () => createExchangeRecord(EXCHANGE, pair);
let exchangeRecord: ReturnType<typeof record>;

function Chart() {
  const silent = () => () => {};
  const chart = {
    panelId: "c1",
    group: "blue",
    symbol: pair.replace("USDT", "USD"),
    digits: 2,
    crypto: {
      connected: world.state === "connected",
      exchangeId: EXCHANGE,
      exchangeName: "Kraken",
      pair,
      tier: "verified",
    },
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
    </>
  );
}

const lineOf = (id: string): PriceLine | undefined =>
  Object.values(exchangeRecord.getState().lines)
    .flatMap(({ lines }) => Object.values(lines).flat())
    .find((line) => line.id.startsWith(id));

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
  world = { price: 100, rule: RULE, state: "connected" };
  sent = [];
  exchangeRecord = record();
  installHost({ api: { fetch: async (request) => serve(request) } });
  vi.stubGlobal("fetch", async (url: string) => {
    const { price } = world;
    const isOwn = new URL(url).searchParams.get("symbol") === pair;
    const ticker = { symbol: pair, bidPr: String(price), askPr: String(price), ts: String(Date.now()) };
    return isOwn && price ? Response.json({ code: "00000", data: [ticker] }) : Response.json({}, { status: 400 });
  });
  AuthStore.setState({ authenticated: true, userId: crypto.randomUUID() });
  OrderSizeUnitStore.setState({ units: { [ACCOUNT.id]: "coin" } });
  setCryptoCatalogue([pair], [pair], EXCHANGE);
  SymbolGroupStore.getState().setGroupSymbol("blue", pair.replace("USDT", "USD"));
  document.body.append(container);
  endPlace = watchPlace("c1", container);
});
afterEach(() => {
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

describe.each(Object.entries(WAYS_OUT))("%s", (_, { view, press: leave, order }) => {
  test.each(Object.entries(LACKS))("lacks %s", async (_name, take) => {
    take();
    BrokerStore.getState().setConnections([account()]);
    BrokerStore.getState().setBinding(pair.replace("USDT", "USD"), {
      connectionId: ACCOUNT.id,
      broker: "Kraken",
      platform: "crypto",
    });
    render(view());
    await settle(7000);
    await leave();
    expect(sent).toEqual([{ path: "POST order", body: expect.objectContaining({ ...order, symbol: pair }) }]);
  });
});
