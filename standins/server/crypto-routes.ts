import type { Answer } from "../http";
import type { PriceProcess } from "../market";
import type { Listing } from "../market/listings";
import type { Clock } from "../types";
import { type CryptoAccount, cents, openAccount, positionRecord, sizeDigits, spotAssets } from "./crypto-account";
import type { EventStream, EventStreams } from "./events";
import { type Call, type Routes, refuse, text } from "./routes";
import type { ExchangeLink, User, Users } from "./users";

interface Exchange {
  name: string;
  needsPassphrase?: boolean;
  /** Can only be shown. */
  noTrading?: boolean;
}

const EXCHANGES: Record<string, Exchange> = {
  bitget: { name: "Bitget", needsPassphrase: true },
  "bitget-demo": { name: "Bitget Demo", needsPassphrase: true },
  binance: { name: "Binance" },
  bybit: { name: "Bybit" },
  okx: { name: "OKX", needsPassphrase: true },
  kraken: { name: "Kraken" },
  coinbase: { name: "Coinbase", noTrading: true },
  kucoin: { name: "KuCoin", needsPassphrase: true },
};
/** Reached through a common connector that the maker has not tested himself. */
const COMMUNITY =
  "ascendex bingx bitfinex bitflyer bithumb bitmart bitmex bitrue bitso bitstamp bitvavo blofin btcmarkets coinex coinone cryptocom delta deribit digifinex exmo gate gemini hashkey hitbtc htx hyperliquid indodax lbank luno mexc oxfun paymium phemex poloniex probit tokocrypto upbit whitebit woo xt zaif".split(
    " ",
  );

export interface CryptoRoutesParts {
  market: PriceProcess;
  clock: Clock;
  users: Users;
  streams: EventStreams;
}

export interface CryptoRoutes {
  routes: Routes;
  /** Tells every open positions stream of this exchange, as after a fill. */
  announce(exchange: string, art: "positionen" | "orders" | "verbunden" | "getrennt"): void;
}

export function cryptoRoutes({ market, clock, users, streams }: CryptoRoutesParts): CryptoRoutes {
  const accounts = new Map<string, CryptoAccount>();
  const listeners = new Set<{ exchange: string; stream: EventStream }>();

  function accountOf(user: User, link: ExchangeLink): CryptoAccount {
    const key = `${user.id} ${link.exchange} ${link.since}`;
    const account = accounts.get(key) ?? openAccount(market, link);
    accounts.set(key, account);
    return account;
  }

  /** Runs the route for the exchange that was asked for, or the user's first. */
  function linked(route: (call: Call, link: ExchangeLink, account: CryptoAccount) => Answer | undefined) {
    return (call: Call): Answer | undefined => {
      const wanted = text(call.query.get("exchange")).toLowerCase();
      const link = call.user.exchanges.find(({ exchange }) => !wanted || exchange === wanted);
      return link ? route(call, link, accountOf(call.user, link)) : refuse(409, "not_connected");
    };
  }
  const trading = (route: (call: Call, link: ExchangeLink, account: CryptoAccount) => Answer | undefined) =>
    linked((call, link, account) =>
      EXCHANGES[link.exchange]?.noTrading ? refuse(400, "trading_not_supported") : route(call, link, account),
    );

  function connect({ user, body }: Call): Answer {
    const [exchange, apiKey, apiSecret, passphrase] = ["exchange", "apiKey", "apiSecret", "passphrase"].map((name) =>
      text(body[name]),
    ) as [string, string, string, string];
    users.secrets.push(...[apiKey, apiSecret, passphrase].filter((secret) => secret.length >= 8));
    const known = EXCHANGES[exchange];
    if (!known && !COMMUNITY.includes(exchange)) return refuse(400, "exchange_not_supported");
    if (known?.needsPassphrase && !passphrase) return refuse(400, "passphrase_required");
    // A key tells by its beginning what the exchange makes of it.
    if (apiKey.length < 8 || !apiSecret || apiKey.startsWith("bad")) return refuse(400, "invalid_credentials");
    if (apiKey.startsWith("noright")) return refuse(400, "invalid_credentials", { fehlendesRecht: true });
    const readOnly = apiKey.startsWith("readonly");
    user.exchanges = user.exchanges.filter((link) => link.exchange !== exchange);
    user.exchanges.push({ exchange, label: null, readOnly, since: clock.now() });
    users.save();
    return { body: { ok: true, exchange, exchangeName: nameOf(exchange), nurLesen: readOnly } };
  }

  function futuresOf(account: CryptoAccount) {
    const positions = account.positions.map((position) => positionRecord(market, position, clock.now()));
    const unrealizedPL = cents(positions.reduce((sum, position) => sum + position.unrealizedPL, 0));
    const margin = positions.reduce((sum, position) => sum + position.marginSize, 0);
    const equityUsdt = cents(account.futuresUsdt + unrealizedPL);
    return { positions, unrealizedPL, equityUsdt, maxOpenUsdt: Math.max(0, cents(equityUsdt - margin)) };
  }

  function positions(_call: Call, link: ExchangeLink, account: CryptoAccount): Answer {
    const { positions: open, unrealizedPL, equityUsdt, maxOpenUsdt } = futuresOf(account);
    return {
      body: {
        ok: true,
        exchange: link.exchange,
        futures: { positions: open },
        spot: { assets: spotAssets(market, account) },
        konto: { guthabenUsdt: account.futuresUsdt, equityUsdt, unrealizedPL, maxOpenUsdt, marginMode: "isolated" },
        spotStatus: "ok",
        nurLesen: link.readOnly,
      },
    };
  }

  function balances(_call: Call, _link: ExchangeLink, account: CryptoAccount): Answer {
    const spot = cents(spotAssets(market, account).reduce((sum, asset) => sum + asset.valueUsdt, 0));
    const futures = futuresOf(account).equityUsdt;
    const buckets = [
      { type: "spot", usdtValue: spot },
      { type: "futures", usdtValue: futures },
      { type: "funding", usdtValue: 0 },
    ];
    return { body: { ok: true, buckets, totalUsdt: cents(spot + futures), totalComplete: true } };
  }

  function meta({ query }: Call, link: ExchangeLink, account: CryptoAccount): Answer {
    const symbol = text(query.get("symbol")).toUpperCase();
    const futures = query.get("market") === "futures";
    const listing = coinPair(symbol);
    if (!listing) return refuse(400, "unknown_symbol");
    const digits = sizeDigits(market.quote(symbol)?.last ?? 1);
    const leverage = account.positions.find((position) => position.symbol === symbol)?.leverage ?? 10;
    const { equityUsdt, maxOpenUsdt, unrealizedPL } = futuresOf(account);
    return {
      body: {
        market: futures ? "futures" : "spot",
        symbol,
        exchange: link.exchange,
        rule: {
          pricePrecision: listing.digits,
          quantityPrecision: digits,
          minTradeAmount: 10 ** -digits,
          minTradeUsdt: 5,
          minLeverage: 1,
          maxLeverage: futures ? ({ BTCUSDT: 125, ETHUSDT: 100 }[symbol] ?? 50) : 1,
          ...(futures ? { sizeStep: (10 ** -digits).toFixed(digits) } : {}),
          baseCoin: listing.assets[0],
          online: true,
          takerFeeRate: futures ? 0.0006 : 0.001,
          makerFeeRate: futures ? 0.0002 : 0.001,
        },
        futures: futures
          ? {
              marginMode: "isolated",
              leverage: { long: leverage, short: leverage, cross: leverage },
              availableUsdt: maxOpenUsdt,
              maxOpenUsdt,
              usdtEquity: equityUsdt,
              unrealizedPL,
            }
          : null,
      },
    };
  }

  function coinPair(symbol: string): Listing | undefined {
    const listing = symbol.endsWith("USDT") ? market.listing(symbol) : undefined;
    return listing?.kind === "crypto" ? listing : undefined;
  }

  function stream({ response }: Call, link: ExchangeLink): undefined {
    const opened = streams.open(response);
    const listener = { exchange: link.exchange, stream: opened };
    listeners.add(listener);
    opened.onEnd(() => listeners.delete(listener));
    opened.send({ art: "bereit", boerse: link.exchange, zeitMs: clock.now() });
    opened.send({ art: "verbunden", boerse: link.exchange, zeitMs: clock.now() });
  }

  const coinPairs = () => market.instruments.filter(({ kind }) => kind === "crypto").map(({ name }) => `${name}T`);

  return {
    announce(exchange, art) {
      for (const listener of listeners)
        if (listener.exchange === exchange) listener.stream.send({ art, boerse: exchange, zeitMs: clock.now() });
    },
    routes: {
      "GET /api/crypto/exchanges": () => ({
        body: {
          exchanges: Object.entries(EXCHANGES).map(([type, { name, needsPassphrase = false }]) => ({
            type,
            name,
            implemented: true,
            requiresPassphrase: needsPassphrase,
          })),
          all: [...Object.keys(EXCHANGES), ...COMMUNITY],
        },
      }),
      "GET /api/crypto/connections": ({ user }) => ({
        body: {
          ok: true,
          connections: user.exchanges.map(({ exchange, label }) => ({
            exchange,
            exchangeName: nameOf(exchange),
            status: "connected",
            label,
            lastSeenAt: new Date(clock.now()).toISOString(),
            tier: exchange in EXCHANGES ? "verified" : "community",
          })),
        },
      }),
      "POST /api/crypto/connect": connect,
      "DELETE /api/crypto/connect": ({ user, query }) => {
        const wanted = query.get("exchange") ?? user.exchanges[0]?.exchange;
        user.exchanges = user.exchanges.filter(({ exchange }) => exchange !== wanted);
        users.save();
        return { body: { ok: true } };
      },
      "GET /api/crypto/account": linked((_call, { exchange, label }) => ({
        body: { exchange, exchangeName: nameOf(exchange), connection: { label } },
      })),
      "GET /api/crypto/account/balances": linked(balances),
      "GET /api/crypto/trade/meta": trading(meta),
      "GET /api/crypto/trade/symbols": linked(() => ({ body: { spot: coinPairs(), futures: coinPairs() } })),
      "GET /api/crypto/trade/positions": trading(positions),
      "GET /api/crypto/trade/positions/stream": trading(stream),
      "GET /api/crypto/trade/holdings": trading(({ query }, _link, account) => {
        const fills = account.fills.filter(({ symbol }) => symbol === query.get("symbol"));
        return {
          body: {
            fillsSupported: true,
            fills: fills.map(({ side, price, baseAmount }) => ({
              side,
              price,
              baseAmount,
              quoteCost: price * baseAmount,
              feeCost: price * baseAmount * 0.001,
              feeCurrency: "quote",
            })),
          },
        };
      }),
    },
  };
}

const nameOf = (exchange: string) => EXCHANGES[exchange]?.name ?? exchange.charAt(0).toUpperCase() + exchange.slice(1);
