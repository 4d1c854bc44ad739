import { randomUUID } from "node:crypto";
import type { Answer } from "../../http";
import type { PriceProcess } from "../../market";
import type { EventStream, EventStreams } from "../events";
import { type Call, DONE, MISSING_ROUTE, type Route, type Routes, refuse, text } from "../routes";
import type { ExchangeLink, User } from "../users";
import type { ExchangeAccount } from "./account";
import { withStrings } from "./amounts";
import { answered, KeyedCommands } from "./commands";
import { linked } from "./connection-routes";
import { EXCHANGES, isCommunity } from "./exchanges";
import type { TradeFaultList } from "./faults";
import type { Order } from "./orders";
import { pairOf, pairSymbols } from "./pairs";

interface TradeParts {
  market: PriceProcess;
  faults: TradeFaultList;
  streams: EventStreams;
  growing: Set<string>;
  account(exchange: string, user: User): ExchangeAccount;
  listen(exchange: string, user: User, stream: EventStream): void;
}

const TRADE = "/api/crypto/trade";
const CLIENT_OID_LENGTH = 64;

type Context = Call & { link: ExchangeLink; account: ExchangeAccount; symbol: string };

export function tradeRoutes({ market, faults, streams, growing, account, listen }: TradeParts): Routes {
  const commands = new KeyedCommands();

  const reads = (route: (context: Context) => Answer): Route =>
    linked((call, link) => {
      if (EXCHANGES[link.exchange]?.noTrading) return refuse(400, "trading_not_supported");
      const symbol = text(call.query.get("symbol") ?? call.body.symbol).toUpperCase();
      return answered(() => route({ ...call, link, account: account(link.exchange, call.user), symbol }));
    });

  /**
   * Creates a route that changes something. Rejects requests that name no exchange, so that the server never chooses
   * one.
   */
  const writes = (route: (context: Context) => Answer): Route => {
    const checked = reads((context) => (context.link.readOnly ? refuse(403, "read_only") : route(context)));
    return (call) =>
      text(call.query.get("exchange") ?? call.body.exchange) ? checked(call) : refuse(400, "exchange_required");
  };

  const adds = (route: (context: Context) => Answer): Route =>
    writes((context) => {
      const { link, body } = context;
      const acknowledged = body.unverified_acknowledged === true || body.unverifiedAcknowledged === true;
      if (isCommunity(link.exchange) && !acknowledged) return refuse(403, "unverified_not_acknowledged");
      return route(context);
    });

  /** Runs `place` only once for each idempotency key. A repeated request gets the first result again. */
  const keyed =
    (name: string, place: (context: Context, key: string) => Record<string, unknown>) =>
    (context: Context): Answer => {
      const { user, request, body } = context;
      const header = request.headers["x-idempotency-key"];
      return commands.run(`${user.id} ${name}`, header, body, (key) => place(context, key));
    };

  function meta({ query, link, account, symbol }: Context): Answer {
    const kind = query.get("market") === "futures" ? "futures" : "spot";
    const pair = pairOf(market, symbol, kind);
    if (!pair) return refuse(400, "unknown_symbol");
    const { coin, sizeStep, takerFeeRate, makerFeeRate, symbol: _symbol, market: _market, ...rule } = pair;
    const { equityUsdt, maxOpenUsdt, unrealizedPL } = account.figures();
    const isFutures = kind === "futures";
    const futures = {
      ...account.futures.termsOf(symbol),
      availableUsdt: maxOpenUsdt,
      usdtEquity: equityUsdt,
      unrealizedPL,
    };
    const body = {
      market: kind,
      symbol,
      exchange: link.exchange,
      rule: {
        ...rule,
        minLeverage: 1,
        ...(isFutures ? { sizeStep: sizeStep.toFixed(pair.quantityPrecision) } : {}),
        ...optional(link, { takerFeeRate, makerFeeRate }),
        baseCoin: coin,
        online: true,
      },
      futures: isFutures ? futures : null,
    };
    return { body: isCommunity(link.exchange) ? withStrings(body) : body };
  }

  function positions({ link, account }: Context): Answer {
    return {
      body: {
        ok: true,
        futures: {
          positions: account.positionRecords().map(({ marginSize, unrealizedPL, cTime, ...position }) => ({
            ...position,
            ...optional(link, { marginSize, unrealizedPL, cTime }),
          })),
        },
        spot: { assets: account.assets() },
        konto: account.figures(),
        ...(link.readOnly ? { nurLesen: true } : {}),
      },
    };
  }

  function entries({ account, symbol }: Context): Answer {
    const seiten = account.futures.positions
      .filter((position) => position.symbol === symbol)
      .map(({ holdSide, entries, size }) => ({
        seite: holdSide,
        einstiege: entries,
        positionsGroesse: size,
        unerklaert: 0,
        historieVollstaendig: true,
      }));
    return { body: { seiten } };
  }

  function openOrders({ query, link, account, symbol }: Context): Answer {
    const kind = query.get("market");
    const orders = account.orders.open(kind === "spot" || kind === "futures" ? kind : undefined, symbol);
    return { body: { ok: true, exchange: link.exchange, orders: orders.map((order) => orderRecord(order, link)) } };
  }

  function orderInfo({ query, account }: Context): Answer {
    const order = account.orders.all.find(({ clientOid }) => clientOid === query.get("clientOid"));
    if (!order || faults.take("forgetOrder")) return { body: { found: false } };
    const { orderId, status, filled, stornoGrund } = order;
    const reason = stornoGrund ? { stornoGrund } : {};
    // The server passes on the exchange's spelling, which may be in upper case, and with one or two "l".
    const spelled = status === "canceled" ? "CANCELLED" : status.toUpperCase();
    return { body: { found: true, orderId, status: spelled, gefuellteMenge: filled, ...reason } };
  }

  const placeOrder = keyed("order", ({ account, body }, key) => {
    const clientOid = `trade-${body.market}-${key}`.slice(0, CLIENT_OID_LENGTH);
    const { orderId } = account.order(body, clientOid);
    return { orderId, clientOid, replay: false };
  });

  /** Returns the maker runs (limit orders that follow the price) at all exchanges that the user has linked. */
  const makerRuns = ({ user }: Call): Answer => ({
    body: {
      auftraege: user.exchanges.flatMap(({ exchange }) => account(exchange, user).runs.records()),
    },
  });

  const startRun = adds(({ account, body }) => {
    const id = randomUUID();
    account.runs.start(id, body);
    return { body: { id } };
  });

  function stopRun({ user, body }: Call): Answer {
    for (const { exchange } of user.exchanges) account(exchange, user).runs.stop(text(body.id) || undefined);
    return DONE;
  }

  const growKey = (user: User, symbol: unknown) => `${user.id} ${text(symbol).toUpperCase()}`;

  return {
    [`GET ${TRADE}/meta`]: reads(meta),
    [`GET ${TRADE}/symbols`]: linked(() => ({ body: { spot: pairSymbols(market), futures: pairSymbols(market) } })),
    [`GET ${TRADE}/positions`]: reads(positions),
    [`GET ${TRADE}/positions/stream`]: linked(({ user, response }, { exchange }) => {
      if (EXCHANGES[exchange]?.noTrading) return refuse(400, "trading_not_supported");
      listen(exchange, user, streams.open(response, { beats: true }));
      return undefined;
    }),
    [`GET ${TRADE}/holdings`]: reads(({ account, link, symbol }) => ({
      body: {
        fillsSupported: true,
        fills: account.spot.fills
          .filter((fill) => fill.symbol === symbol)
          .map(({ symbol: _symbol, time: _time, quoteCost, feeCost, ...fill }) => ({
            ...fill,
            ...optional(link, { quoteCost, feeCost }),
          })),
      },
    })),
    [`GET ${TRADE}/einstiege`]: reads(entries),
    [`GET ${TRADE}/orders`]: reads(openOrders),
    [`GET ${TRADE}/order-info`]: reads(orderInfo),
    [`POST ${TRADE}/order`]: adds(placeOrder),
    [`DELETE ${TRADE}/order`]: writes(({ account, query }) => {
      account.orders.cancel(text(query.get("orderId")));
      return DONE;
    }),
    [`POST ${TRADE}/leverage`]: adds(({ account, body }) => ({ body: account.setLeverage(body) })),
    [`GET ${TRADE}/plan-order`]: reads(({ account, link, symbol }) => ({
      body: { ok: true, exchange: link.exchange, plans: account.plans.orderRecords(symbol) },
    })),
    [`POST ${TRADE}/plan-order`]: adds(
      keyed("plan", ({ account, body }) => {
        account.plans.placeOrder(body);
        return { replay: false };
      }),
    ),
    [`DELETE ${TRADE}/plan-order`]: writes(({ account, query }) => {
      account.plans.cancelOrder(text(query.get("orderId")));
      return DONE;
    }),
    [`GET ${TRADE}/position-tpsl`]: reads(({ account, symbol }) => ({
      body: { ok: true, plans: account.plans.tpslRecords(symbol) },
    })),
    [`POST ${TRADE}/position-tpsl`]: writes(
      keyed("tpsl", ({ account, body }) => {
        account.plans.placeTpsl(body);
        return { ok: true };
      }),
    ),
    [`PATCH ${TRADE}/position-tpsl`]: writes(({ account, body }) => {
      account.plans.changeTpsl(body);
      return DONE;
    }),
    [`DELETE ${TRADE}/position-tpsl`]: writes(({ account, query }) => {
      account.plans.cancelTpsl(text(query.get("orderId")));
      return DONE;
    }),
    [`GET ${TRADE}/maker-nachzieher`]: makerRuns,
    [`POST ${TRADE}/maker-nachzieher`]: (call) => {
      if (call.body.aktion === "stopp") return stopRun(call);
      return faults.take("noMakerRunner") ? MISSING_ROUTE : startRun(call);
    },
    "GET /api/crypto/tpsl-schalter": ({ user, query }) => ({
      body: { aktiv: growing.has(growKey(user, query.get("symbol"))) },
    }),
    "POST /api/crypto/tpsl-schalter": ({ user, body }) => {
      const key = growKey(user, body.symbol);
      if (body.aktiv === true) growing.add(key);
      else growing.delete(key);
      return { body: { aktiv: growing.has(key) } };
    },
  };
}

/**
 * Returns the order as the server lists it: without the client order id, and with the amounts as strings. Without
 * `tradeSide`, the side says whether the order opens or closes a position.
 */
function orderRecord(
  { orderId, pair, side, position, price, size, filled, status, createdAt }: Order,
  link: ExchangeLink,
) {
  const closes = position?.action === "close";
  const named = position && isCommunity(link.exchange) ? `${position.action}_${position.holdSide}` : side;
  return {
    orderId,
    symbol: pair.symbol,
    market: pair.market,
    orderType: price === undefined ? "market" : "limit",
    side: named,
    ...(position && optional(link, { tradeSide: position.action, reduceOnly: closes })),
    price: price === undefined ? null : String(price),
    size: String(size),
    ...optional(link, { filledSize: String(filled), createdAt }),
    status,
  };
}

/**
 * Leaves out fields that the server needn't send. They are missing only at community exchanges, so tests with such an
 * exchange show whether the terminal relies on them.
 */
const optional = <Fields extends object>({ exchange }: ExchangeLink, fields: Fields): Partial<Fields> =>
  isCommunity(exchange) ? {} : fields;
