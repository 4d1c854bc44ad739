import { crc32 } from "node:zlib";
import { HOSTS } from "../../src/page-api/hosts";
import type { Answer } from "../http";
import type { PriceProcess } from "../market";
import { bucketStart, type Timeframe } from "../market/bars";
import { type Book, bookAt } from "../market/book";
import type { Listing } from "../market/listings";
import { newestTrades, type Trade, tradesBetween } from "../market/tape";
import type { Bar, Clock } from "../types";
import { RouteAllowance } from "./allowance";
import { changesOf, levelTexts } from "./levels";
import { barsIn, pairOf, pairs, priceText, sizeText } from "./pairs";
import { createVenue, type Feeds, isWholeNumber, type Venue } from "./venue";

/** Bitget's names for the candle lengths. Spot and futures use different names, except for days, weeks and months. */
const SPOT = { "1min": "M1", "5min": "M5", "15min": "M15", "30min": "M30", "1h": "H1", "4h": "H4" };
const FUTURES = { "1m": "M1", "5m": "M5", "15m": "M15", "30m": "M30", "1H": "H1", "4H": "H4" };
const LONG = { "1Dutc": "D1", "1Wutc": "W1", "1Mutc": "MN" };
const BOOK_SIZES: Record<string, number> = { books5: 5, books15: 15, books: 400 };
const SHARE = 0.4;
const DAY_MS = 86_400_000;
/** The longest period of past futures candles that one request returns. */
const FUTURES_HISTORY_MS = 90 * DAY_MS;
/** The REST route returns a trade only after the next full minute, so the newest trades are missing. */
const FILLS_EVERY_MS = 60_000;
/** The number of past trades that a new subscription to the trades receives first. */
const FIRST_TRADES = 50;

export interface BitgetFaults {
  /** True if one candle in every answer is invalid: its high is below its close. */
  badCandle: boolean;
  /** True if one candle in the middle of every answer is missing. */
  missingCandle: boolean;
}

export interface Bitget extends Venue {
  readonly data: BitgetFaults;
}

interface Channel {
  instType: string;
  channel: string;
  instId: string;
}

export function createBitget(market: PriceProcess, clock: Clock): Bitget {
  const data: BitgetFaults = { badCandle: false, missingCandle: false };
  const allowance = new RouteAllowance(20);

  function rest(path: string, query: URLSearchParams): Answer {
    if (!allowance.allows(path)) return { status: 429, body: { code: "429", msg: "Too Many Requests", data: null } };
    const symbol = query.get("symbol");
    const listing = pairOf(market, symbol);
    const [, area, route = ""] = /^\/api\/v2\/(spot|mix)\/market\/([\w-]+)$/.exec(path) ?? [];
    const futures = area === "mix";
    if (!area) return { status: 404, body: { code: "40404", msg: "Request URL NOT FOUND" } };
    if (futures && query.get("productType") !== "USDT-FUTURES") return refusal("400172", "productType error");
    if (route === "tickers" && !futures && symbol === null)
      return success(
        pairs(market).map(({ symbol, listing }) => ({ symbol, ...ticker(listing, false) })),
        false,
      );
    if (listing?.kind !== "crypto") return refusal("40034", `Parameter ${symbol} does not exist`);
    if (route === (futures ? "ticker" : "tickers")) return success([{ symbol, ...ticker(listing, futures) }], futures);
    if (route === "candles" || route === "history-candles") return candles(listing, futures, route, query);
    if (route === "fills-history" && !futures) return fills(listing, query);
    return { status: 404, body: { code: "40404", msg: "Request URL NOT FOUND" } };
  }

  function success(rows: unknown[], futures: boolean): Answer {
    const time = clock.now();
    // Only the routes of the futures market send this time as a number.
    return { body: { code: "00000", msg: "success", requestTime: futures ? time : String(time), data: rows } };
  }

  function ticker(listing: Listing, futures: boolean) {
    const now = market.nowOf(listing.name);
    const { bids, asks } = bookAt(market, listing.name, now, 1);
    const last = market.quote(listing.name, now)?.last ?? 0;
    return {
      lastPr: priceText(listing, last),
      bidPr: priceText(listing, bids.keys().next().value ?? last),
      askPr: priceText(listing, asks.keys().next().value ?? last),
      ...(futures ? { markPrice: priceText(listing, last) } : {}),
      ts: String(clock.now()),
    };
  }

  function candles(listing: Listing, futures: boolean, route: string, query: URLSearchParams): Answer {
    const granularities: Record<string, string> = { ...(futures ? FUTURES : SPOT), ...LONG };
    const timeframe = granularities[query.get("granularity") ?? ""] as Timeframe | undefined;
    const limit = Number(query.get("limit") ?? 100);
    const [from, to] = [query.get("startTime"), query.get("endTime")];
    if (!timeframe) return refusal("400171", "Parameter verification failed");
    if (!(limit >= 1 && limit <= (route === "candles" ? 1000 : 200))) return refusal("40020", "Parameter limit error");
    if ([from, to].some((time) => time !== null && !isWholeNumber(time)))
      return refusal("40020", "Parameter time error");
    // Return only candles that open before the end time, rounded down to the start of a candle.
    const end = to === null ? undefined : bucketStart(timeframe, Number(to));
    const isShort = futures && route === "history-candles";
    const bars = barsIn(market, listing.name, timeframe, {
      limit,
      from: Math.max(Number(from), isShort ? (end ?? clock.now()) - FUTURES_HISTORY_MS : 0),
      to: end && end - 1,
    });
    const middle = bars.length >> 1;
    if (data.missingCandle) bars.splice(middle, 1);
    return success(
      bars.map((bar, index) => candleRow(listing, data.badCandle && index === middle ? spoilt(bar) : bar)),
      futures,
    );
  }

  function fills(listing: Listing, query: URLSearchParams): Answer {
    const before = query.get("idLessThan");
    const limit = Math.min(1000, Number(query.get("limit") ?? 500));
    const newestFullMinute = Math.floor(market.nowOf(listing.name) / FILLS_EVERY_MS) * FILLS_EVERY_MS;
    const end = Math.min(newestFullMinute, before === null ? newestFullMinute : timeOfId(before)) - 1;
    return success(
      newestTrades(market, listing.name, limit, end - DAY_MS, end).map((trade) => ({
        symbol: `${listing.name}T`,
        ...tradeRow(listing, trade),
        side: trade.side === "buy" ? "Buy" : "Sell",
        // This route rounds the time down to whole seconds, while the WebSocket sends milliseconds.
        ts: String(Math.floor(trade.time / 1000) * 1000),
      })),
      false,
    );
  }

  function open(path: string, socket: Feeds) {
    if (path !== "/v2/ws/public") return undefined;
    return (text: string) => {
      const message = JSON.parse(text) as { op?: string; args?: Channel[] };
      if (message.op !== "subscribe") return;
      for (const arg of message.args ?? []) {
        const listing = pairOf(market, arg.instId);
        const follow = arg.channel === "ticker" ? followTicker : arg.channel === "trade" ? followTrades : followBook;
        const known = follow !== followBook || arg.channel in BOOK_SIZES;
        if (listing?.kind !== "crypto" || !known) {
          socket.send({ event: "error", arg, code: 30001, msg: `instType:${arg.instType} doesn't exist` });
          continue;
        }
        socket.send({ event: "subscribe", arg });
        socket.onEnd(follow(listing, arg, socket));
      }
    };
  }

  function followTicker(listing: Listing, arg: Channel, socket: Feeds): () => void {
    const push = () => {
      const entry = { instId: arg.instId, ...ticker(listing, arg.instType !== "SPOT") };
      socket.send({ action: "snapshot", arg, data: [entry], ts: clock.now() });
    };
    push();
    return clock.every(200, push);
  }

  function followTrades(listing: Listing, arg: Channel, socket: Feeds): () => void {
    let seen = market.nowOf(listing.name);
    const push = (action: string, trades: Trade[]) => {
      const data = trades.map((trade) => tradeRow(listing, trade));
      if (data.length > 0) socket.send({ action, arg, data, ts: clock.now() });
    };
    push("snapshot", newestTrades(market, listing.name, FIRST_TRADES, seen - DAY_MS, seen));
    return clock.every(100, () => {
      const now = market.nowOf(listing.name);
      push("update", tradesBetween(market, listing.name, seen + 1, now).reverse());
      seen = now;
    });
  }

  function followBook(listing: Listing, arg: Channel, socket: Feeds): () => void {
    let book: Book | undefined;
    const push = () => {
      const now = market.nowOf(listing.name);
      const next = bookAt(market, listing.name, now, BOOK_SIZES[arg.channel], SHARE);
      const whole = !book || arg.channel !== "books";
      const bids = whole || !book ? next.bids : changesOf(book.bids, next.bids);
      const asks = whole || !book ? next.asks : changesOf(book.asks, next.asks);
      book = next;
      if (bids.size + asks.size === 0) return;
      const entry = {
        bids: levelTexts(listing, bids),
        asks: levelTexts(listing, asks),
        checksum: whole ? 0 : checksumOf(levelTexts(listing, next.bids), levelTexts(listing, next.asks)),
        ts: String(clock.now()),
      };
      socket.send({ action: whole ? "snapshot" : "update", arg, data: [entry], ts: clock.now() });
    };
    push();
    return clock.every(200, push);
  }

  return { ...createVenue({ host: HOSTS.bitgetRest, rest, open }), data };
}

/** Returns the checksum over the best 25 levels of each side, with bids and asks in turn. */
function checksumOf(bids: readonly string[][], asks: readonly string[][]): number {
  const levels = Array.from({ length: 25 }, (_, at) => [bids[at], asks[at]]).flat();
  return crc32(levels.flatMap((level) => level ?? []).join(":")) | 0;
}

const refusal = (code: string, msg: string): Answer => ({ status: 400, body: { code, msg, data: null } });

/** Bitget's trade ids have 19 digits, so a JavaScript number can't hold them. Newer trades have larger ids. */
const idAt = (time: number): string => String((BigInt(time) << 20n) + 1n);
const timeOfId = (id: string): number => Number(BigInt(id) >> 20n);

function tradeRow(listing: Listing, trade: Trade) {
  return {
    tradeId: idAt(trade.time),
    price: priceText(listing, trade.price),
    size: sizeText(listing, trade.size),
    side: trade.side,
    ts: String(trade.time),
  };
}

function candleRow(listing: Listing, [time, open, high, low, close, volume]: Bar): string[] {
  const prices = [open, high, low, close].map((price) => priceText(listing, price));
  const quoteVolume = ((volume * (high + low + close)) / 3).toFixed(2);
  return [String(time * 1000), ...prices, sizeText(listing, volume), quoteVolume];
}

const spoilt = ([time, open, , low, close, volume]: Bar): Bar => [time, open, low / 2, low, close, volume];
