import { vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import type { ChartOverlayProps } from "../../../chart/contract";
import { createExchangeRecord } from "../../../chart/exchange-record";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { installHost, serverOf } from "../../../state/test-host";
import type { Connection } from "../../../state/types";
import { wallNow } from "../../../state/when";
import { SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";
import { toast, watchPlace } from "../../../ui";
import { RunsStore } from "../maker/maker-runs";
import { MakerEntryStore } from "../maker-store";
import { startOrderRun } from "../sending/start-order-run";
import type { CloseAsker } from "./close-position";

const TRADE = "/api/crypto/trade";
const RULE = {
  pricePrecision: 1,
  quantityPrecision: 3,
  minTradeAmount: 0.001,
  minTradeUsdt: 5,
  sizeStep: "0.001",
  online: true,
};

interface ServerRun {
  id: string;
  kennung: string;
  symbol: string;
  handlung: "open" | "close";
  menge: number;
  price: number;
  moves: number;
  laeuft: boolean;
  isFilled?: boolean;
}

/**
 * Simulates an account at Bitget with a long position, an order of the user and maker runs on the server. When a run
 * moves its order, the order gets a new id.
 */
export function testAccount() {
  const account = {
    size: 0.3,
    /** The price of the user's own closing order, or null if there is none. */
    own: null as number | null,
    runs: [] as ServerRun[],
    /** True if a maker run (a limit order that follows the price) is filled just before the run is stopped. */
    filledOnStop: false,
    refuses: false,
    /** True if the server reports the current prices of maker runs (limit orders that follow the market price). */
    tellsPrice: true,
    /** False if the server rejects the request for the positions. */
    isRead: true,
    /** Set to false to make the server send a list of positions whose only entry is unreadable. */
    isWhole: true,
    /** The sizes of all market orders that close the position. */
    closed: [] as string[],
    run: (of = "BTCUSDT") => account.runs.findLast(({ symbol }) => symbol === of) as ServerRun,
    /** Starts a maker run (a limit order that follows the price) as the user would. */
    start: (action: "open" | "close", symbol = "BTCUSDT", size = "0.1") => {
      const order = { market: "futures", symbol, side: "long", action, orderType: "market", size } as const;
      startOrderRun({ request: { ...order, leverage_acknowledged: true, exchange: "bitget" }, pricePrecision: 1 });
    },
    position: (): CryptoPosition => {
      const held = account.runs.filter((run) => run.laeuft && run.handlung === "close" && run.symbol === "BTCUSDT");
      const free = account.size - (account.own ? 0.1 : 0);
      const available = Number(held.reduce((rest, { menge }) => rest - menge, free).toFixed(3));
      const more = { openPriceAvg: 25_000, markPrice: 25_000, leverage: 10, marginMode: "isolated", cTime: 5 };
      return { symbol: "BTCUSDT", holdSide: "long", size: account.size, available, ...more } as CryptoPosition;
    },
  };
  const orders = () => [
    ...account.runs
      .filter(({ laeuft }) => laeuft)
      .map(({ id, symbol, handlung, menge: size, price, moves }) => ({
        ...ORDER,
        symbol,
        orderId: `${id}-${moves}`,
        side: handlung === "open" ? "buy" : "sell",
        tradeSide: handlung,
        price,
        size,
      })),
    ...(account.own
      ? [{ ...ORDER, orderId: "own", side: "sell", tradeSide: "close", price: account.own, size: 0.1 }]
      : []),
  ];
  const follow = ({ method, body }: ApiFetchRequest) => {
    const { aktion, id, menge, ...asked } = (body ?? {}) as Record<string, string>;
    if (method === "GET")
      return { auftraege: account.runs.map((run) => ({ ...run, status: statusOf(run, account.tellsPrice) })) };
    if (aktion === "stopp") {
      const run = account.runs.find((one) => one.id === id && one.laeuft);
      if (run && account.filledOnStop) account.size = Number((account.size + run.menge).toFixed(3));
      if (run) Object.assign(run, { laeuft: false, isFilled: account.filledOnStop });
      return {};
    }
    const price = asked.handlung === "open" ? 24_990 : 25_010;
    const run = { ...asked, id: `r${account.runs.length}`, menge: Number(menge), price, moves: 0, laeuft: true };
    account.runs.push(run as unknown as ServerRun);
    return { id: run.id };
  };
  const change = ({ method, url, body }: ApiFetchRequest) => {
    const { size, orderType, price } = (body ?? {}) as Record<string, string>;
    if (method === "POST" && orderType === "limit") {
      account.own = Number(price);
      return { ok: true, orderId: "own", clientOid: "own" };
    }
    if (account.refuses) throw 400;
    if (method === "POST") {
      account.closed.push(size ?? "");
      account.size = Number((account.size - Number(size)).toFixed(3));
      return { ok: true, orderId: "9", clientOid: "c9" };
    }
    const id = new URL(url).searchParams.get("orderId");
    if (!orders().some(({ orderId }) => orderId === id)) throw 400;
    if (id === "own") account.own = null;
    return { ok: true };
  };
  const server = serverOf({
    [`${TRADE}/maker-nachzieher`]: follow,
    [`${TRADE}/order`]: change,
    [`${TRADE}/orders`]: () => ({ ok: true, exchange: "bitget", orders: orders() }),
    [`${TRADE}/order-info`]: () => ({ found: true, status: "filled", gefuellteMenge: 1, orderId: "9" }),
    // The position was built up in three purchases.
    [`${TRADE}/einstiege`]: () => ({ seiten: [{ seite: "long", einstiege: ENTRIES, unerklaert: 0 }] }),
    [`${TRADE}/plan-order`]: () => ({ ok: true, exchange: "bitget", plans: [] }),
    [`${TRADE}/positions`]: () => {
      if (!account.isRead) throw 502;
      if (!account.isWhole) return { ok: true, futures: { positions: [{ symbol: "BTCUSDT" }] } };
      return { ok: true, futures: { positions: account.size > 0 ? [account.position()] : [] } };
    },
    [`${TRADE}/meta`]: ({ url }) => {
      const { searchParams } = new URL(url);
      const futures = { marginMode: "isolated", leverage: { long: 10, short: 10 } };
      return {
        market: searchParams.get("market"),
        symbol: searchParams.get("symbol"),
        exchange: "bitget",
        rule: RULE,
        futures,
      };
    },
  });
  const quote = { bidPr: "24999", askPr: "25001" };
  vi.stubGlobal("fetch", async () =>
    Response.json({ code: "00000", data: [{ symbol: "BTCUSDT", ...quote, ts: `${wallNow()}` }] }),
  );
  vi.stubGlobal(
    "WebSocket",
    class {
      close() {}
    },
  );
  installHost({ api: server });
  const bitget = { id: "crypto-bitget", platform: "crypto", label: "Bitget", broker: "Bitget", enabled: true };
  BrokerStore.getState().setConnections([{ ...bitget, state: "connected" } as Connection]);
  BrokerStore.getState().setActiveBrokerAuto({ ...bitget, state: "connected" } as Connection, "chart");
  SymbolGroupStore.getState().setGroupSymbol("blue", "BTCUSD");
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "bitget");
  const container = document.createElement("div");
  document.body.append(container);
  const leave = watchPlace("c1", container);
  return {
    account,
    end: () => {
      leave();
      container.remove();
      clearCryptoCatalogue();
      BrokerStore.getState().resetBrokerAuswahl();
      for (const { id } of toast.list()) toast.dismiss(id);
      RunsStore.setState({ runs: {} });
      MakerEntryStore.getState().zurueck();
      vi.unstubAllGlobals();
    },
  };
}

/** The second argument of `closePosition` for a close from the chart. No warning has to be confirmed. */
export const ASKER: CloseAsker = {
  place: "the pill on the chart",
  panelId: "c1",
  gates: { withCommunityAck: (next) => next(), communityFlag: () => ({}) },
};

const ENTRIES = ["a", "b", "c"].map((id, zeitMs) => ({ id, zeitMs, preis: 25_000, menge: 0.1, gebuehr: null }));
const ORDER = { symbol: "BTCUSDT", market: "futures", orderType: "limit", status: "live", filledSize: 0 };

function statusOf({ laeuft, isFilled, price, moves, menge }: ServerRun, tellsPrice: boolean) {
  const orderPreis = tellsPrice ? price : null;
  if (laeuft) return { art: "laeuft", orderPreis, anpassungen: moves, seitMs: 0, restMenge: String(menge) };
  return isFilled ? { art: "gefuellt", anpassungen: moves } : { art: "beendet", grund: "abbruch", orderOffen: false };
}

export const record = createExchangeRecord("bitget", "BTCUSDT");
const silent = () => () => {};

/** The props that a chart panel passes to its overlays. */
export const chart = {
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
