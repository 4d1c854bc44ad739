import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import type { ChartOverlayProps } from "../../../chart/contract";
import { createExchangeRecord } from "../../../chart/exchange-record";
import { CryptoOrders } from "../../../positions/pending/CryptoOrders";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { installHost, serverOf } from "../../../state/test-host";
import type { Connection } from "../../../state/types";
import { t } from "../../../texts";
import { toast, watchPlace } from "../../../ui";
import { ChartTrading } from "../../chart-trading/ChartTrading";
import { PositionStops } from "../../chart-trading/PositionStops";
import { MakerRunStore } from "../maker/maker-runs";
import { startOrderRun } from "../sending/start-order-run";

const TRADE = "/api/crypto/trade";
const RULE = { pricePrecision: 1, quantityPrecision: 3, minTradeAmount: 0.001, minTradeUsdt: 5, sizeStep: "0.001" };
const LONG = { symbol: "BTCUSDT", holdSide: "long", size: 0.3, available: 0.3, cTime: 5 } as CryptoPosition;
const SALE = {
  symbol: "BTCUSDT",
  market: "futures",
  orderType: "limit",
  side: "sell",
  tradeSide: "close",
  status: "live",
};

/** The server trails the run's order after the price: each move is another order. */
let run: { price: number; moves: number; isOn: boolean };
/** The trader's own, at its price. */
let own: number | null;
/** By which the server knows the run. */
let name: string;
const runOrder = () => `run-${run.moves}`;

function serve() {
  const orders = () => [
    ...(run.isOn ? [{ ...SALE, orderId: runOrder(), price: run.price, size: 0.3, filledSize: 0 }] : []),
    ...(own ? [{ ...SALE, orderId: "own", price: own, size: 0.3, filledSize: 0 }] : []),
  ];
  const status = () =>
    run.isOn
      ? { art: "laeuft", orderPreis: run.price, anpassungen: run.moves, seitMs: 0, restMenge: "0.3" }
      : { art: "beendet", grund: "abbruch", orderOffen: false };
  const cancel = ({ url }: ApiFetchRequest) => {
    const id = new URL(url).searchParams.get("orderId");
    if (!orders().some(({ orderId }) => orderId === id)) throw 400;
    if (id === "own") own = null;
    return { ok: true };
  };
  return serverOf({
    [`${TRADE}/maker-nachzieher`]: ({ method, body }) => {
      const { aktion, kennung } = (body ?? {}) as Record<string, string>;
      if (aktion === "stopp") run.isOn = false;
      if (kennung) name = kennung;
      return method === "GET"
        ? { auftraege: [{ id: "r1", kennung: name, laeuft: run.isOn, status: status() }] }
        : { id: "r1" };
    },
    [`${TRADE}/orders`]: () => ({ ok: true, exchange: "bitget", orders: orders() }),
    [`${TRADE}/order`]: cancel,
    [`${TRADE}/plan-order`]: () => ({ ok: true, exchange: "bitget", plans: [] }),
    [`${TRADE}/positions`]: () => ({ ok: true, futures: { positions: [LONG] } }),
    [`${TRADE}/meta`]: () => ({ market: "futures", symbol: "BTCUSDT", exchange: "bitget", rule: RULE }),
  });
}
const container = document.createElement("div");
let endPlace: () => void;

const settle = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms));

const record = createExchangeRecord("bitget", "BTCUSDT");
const silent = () => () => {};
const chart = {
  panelId: "c1",
  symbol: "BTCUSD",
  crypto: { connected: true, exchangeId: "bitget", exchangeName: "Bitget", pair: "BTCUSDT", tier: "verified" },
  hasCandles: true,
  exchangeRecord: record,
  chartRef: { current: null },
  containerRef: { current: null },
  barsRef: { current: [] },
  onFrame: silent,
  onPrice: silent,
  refitPriceAxis: () => {},
} as unknown as ChartOverlayProps;

const linesOnChart = () =>
  Object.values(record.getState().lines)
    .flatMap(({ lines }) => lines.futuresOrders ?? [])
    .filter(({ kind }) => kind !== "maker");

/** The X beside that price. */
const pressX = (price: number) => {
  const row = screen.getByText(new RegExp(String(price))).closest<HTMLElement>("li, tr");
  fireEvent.click(within(row as HTMLElement).getByRole("button", { name: t("chartOrder.stornierenTitel") }));
};

/** Every place where a futures order has its X. */
const PLACES = {
  "the chart": {
    view: <ChartTrading {...chart} />,
    press: (price: number) =>
      linesOnChart()
        .find((line) => line.price === price)
        ?.onRemove?.(),
  },
  "the dialog for stops": {
    view: <PositionStops panelId="p" exchange="bitget" position={LONG} onClose={() => {}} />,
    press: pressX,
  },
  "the list of waiting orders": { view: <CryptoOrders panelId="pending" />, press: pressX },
};

beforeEach(async () => {
  vi.useFakeTimers();
  localStorage.clear();
  run = { price: 25_010, moves: 0, isOn: true };
  own = null;
  document.body.append(container);
  endPlace = watchPlace("c1", container);
  vi.stubGlobal("fetch", async () => Response.json({ code: "00000", requestTime: Date.now(), data: [] }));
  vi.stubGlobal(
    "WebSocket",
    class {
      close() {}
    },
  );
  installHost({ api: { fetch: serve().fetch } });
  BrokerStore.getState().setConnections([
    { id: "crypto-bitget", platform: "crypto", label: "Bitget", enabled: true, state: "connected" } as Connection,
  ]);
  setCryptoCatalogue([], ["BTCUSDT"], "bitget");
  const order = { market: "futures", symbol: "BTCUSDT", side: "long", action: "close", orderType: "market" } as const;
  startOrderRun({
    request: { ...order, size: "0.3", leverage_acknowledged: true, exchange: "bitget" },
    pricePrecision: 1,
  });
  await settle(2000);
});
afterEach(async () => {
  run.isOn = false;
  await settle(5000);
  cleanup();
  endPlace();
  clearCryptoCatalogue();
  for (const { id } of toast.list()) toast.dismiss(id);
  MakerRunStore.setState({ ausgang: {}, belegt: {}, fortschritt: {}, preise: {} });
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** Presses the X of the order at that price, and says yes where that is asked. */
async function takeAway(place: keyof typeof PLACES, price: number, meanwhile = () => {}) {
  const { view, press } = PLACES[place];
  render(view);
  await settle();
  meanwhile();
  act(() => press(price));
  const yes = screen.queryByRole("button", { name: t("chartOrder.bestaetigen") });
  if (yes) fireEvent.click(yes);
  await settle(3000);
}

describe.each(Object.keys(PLACES) as (keyof typeof PLACES)[])("on %s", (place) => {
  test("the X at a maker run's order stops the run", async () => {
    // The order that is shown has gone already, and the next one lies there.
    await takeAway(place, 25_010, () => Object.assign(run, { price: 25_008, moves: 1 }));
    expect(run.isOn).toBe(false);
  });

  test("the X at another order takes that one away, and the run goes on", async () => {
    own = 25_200;
    await takeAway(place, 25_200);
    expect([own, run.isOn]).toEqual([null, true]);
  });
});

test("a maker run's order can't be dragged", async () => {
  own = 25_200;
  render(PLACES["the chart"].view);
  await settle();
  expect(linesOnChart().map(({ price, draggable }) => [price, draggable])).toEqual([
    [25_010, false],
    [25_200, true],
  ]);
});
