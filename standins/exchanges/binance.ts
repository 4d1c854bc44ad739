import { HOSTS } from "../../src/page-api/hosts";
import type { Answer } from "../http";
import type { PriceProcess } from "../market";
import { bucketEnd, type Timeframe } from "../market/bars";
import { bookAt } from "../market/book";
import type { Listing } from "../market/listings";
import { tradesBetween } from "../market/tape";
import type { Bar, Clock } from "../types";
import { Allowance, weightOf } from "./allowance";
import { NumberedBook } from "./numbered-book";
import { barsIn, pairOf } from "./pairs";
import { createVenue, type Feeds, isWholeNumber, type Venue } from "./venue";

const TIMEFRAMES: Record<string, Timeframe> = {
  "1m": "M1",
  "5m": "M5",
  "15m": "M15",
  "30m": "M30",
  "1h": "H1",
  "4h": "H4",
  "1d": "D1",
  "1w": "W1",
  "1M": "MN",
};
const DEPTH_MS = 100;

export function createBinance(market: PriceProcess, clock: Clock): Venue {
  const allowance = new Allowance();
  const books = new Map<string, NumberedBook>();
  const bookOf = (listing: Listing) => {
    const known = books.get(listing.name) ?? new NumberedBook(market, clock, listing);
    books.set(listing.name, known);
    return known;
  };

  function rest(path: string, query: URLSearchParams): Answer {
    const tooMuch = allowance.refuse(weightOf(path, query));
    if (tooMuch) return tooMuch;
    const symbol = query.get("symbol");
    const listing = pairOf(market, symbol);
    if (!listing) return refusal(-1121, "Invalid symbol.");
    if (path === "/api/v3/ticker/bookTicker") {
      const { bids, asks } = bookAt(market, listing.name, market.nowOf(listing.name), 1);
      const [bid = 0, ask = 0] = [...bids.keys(), ...asks.keys()];
      return { body: { bidPrice: amountText(bid), askPrice: amountText(ask) } };
    }
    if (path === "/api/v3/depth") return depth(listing, Number(query.get("limit") ?? 100));
    if (path === "/api/v3/klines") return klines(listing, query);
    return { status: 404 };
  }

  function depth(listing: Listing, limit: number): Answer {
    const { last: lastUpdateId, bids, asks } = bookOf(listing).readNow();
    const sideOf = (levels: Map<number, number>) => levelTexts(levels).slice(0, limit);
    return { body: { lastUpdateId, bids: sideOf(bids), asks: sideOf(asks) } };
  }

  function klines(listing: Listing, query: URLSearchParams): Answer {
    const timeframe = TIMEFRAMES[query.get("interval") ?? ""];
    const limit = Number(query.get("limit") ?? 500);
    const [from, to] = [query.get("startTime"), query.get("endTime")].map((text) => text ?? undefined);
    if (!timeframe) return refusal(-1120, "Invalid interval.");
    if (!(limit >= 1 && limit <= 1000)) return refusal(-1100, "Illegal characters found in parameter 'limit'.");
    if ([from, to].some((time) => time !== undefined && !isWholeNumber(time))) return refusal(-1100, "Illegal time.");
    let bars: Bar[];
    if (from === undefined) {
      bars = barsIn(market, listing.name, timeframe, { limit, to: to === undefined ? undefined : Number(to) });
    } else {
      // If a start time is given, Binance returns the first `limit` candles after it, not the newest ones. So read only
      // as far as `limit` candles can reach.
      const reach = Number(from) + limit * bucketEnd(timeframe, 0);
      const end = Math.min(to === undefined ? reach : Number(to), reach);
      bars = barsIn(market, listing.name, timeframe, { limit: limit + 1, from: Number(from), to: end }).slice(0, limit);
    }
    return { body: bars.map((bar) => klineRow(listing, timeframe, bar)) };
  }

  function open(path: string, socket: Feeds) {
    const [, symbol = "", stream = ""] = /^\/ws\/(\w+)@(.+)$/.exec(path) ?? [];
    const listing = pairOf(market, symbol.toUpperCase());
    if (!listing) return undefined;
    const timeframe = stream.startsWith("kline_") && TIMEFRAMES[stream.slice(6)];
    if (timeframe) socket.onEnd(followKlines(listing, timeframe, socket));
    else if (stream === "trade") socket.onEnd(followTrades(listing, socket));
    else if (stream === "depth@100ms") socket.onEnd(followDepth(listing, socket));
    else if (stream === "depth20@100ms") socket.onEnd(followTop(listing, socket));
    return undefined;
  }

  function followKlines(listing: Listing, timeframe: string, socket: Feeds): () => void {
    let latest: number | undefined;
    const push = ([time, o, h, l, c, v]: Bar, closed: boolean) =>
      socket.send({
        e: "kline",
        k: {
          t: time * 1000,
          o: amountText(o),
          h: amountText(h),
          l: amountText(l),
          c: amountText(c),
          v: amountText(v),
          x: closed,
        },
      });
    const update = () => {
      const [before, running] = market.bars(listing.name, timeframe, 2);
      if (!before || !running) return;
      if (latest !== undefined && latest !== running[0]) push(before, true);
      latest = running[0];
      push(running, false);
    };
    update();
    return clock.every(250, update);
  }

  function followTrades(listing: Listing, socket: Feeds): () => void {
    let seen = market.nowOf(listing.name);
    return clock.every(DEPTH_MS, () => {
      const now = market.nowOf(listing.name);
      for (const { id, price, size, side, time } of tradesBetween(market, listing.name, seen + 1, now)) {
        const [p, q] = [amountText(price), amountText(size)];
        socket.send({ e: "trade", E: now, s: symbolOf(listing), t: id, p, q, T: time, m: side === "sell" });
      }
      seen = now;
    });
  }

  function followDepth(listing: Listing, socket: Feeds): () => void {
    return bookOf(listing).follow(({ before, last, bids, asks }) => {
      if (last === before) return;
      const [b, a] = [levelTexts(bids), levelTexts(asks)];
      socket.send({ e: "depthUpdate", E: clock.now(), s: symbolOf(listing), U: before + 1, u: last, b, a });
    });
  }

  function followTop(listing: Listing, socket: Feeds): () => void {
    const push = () => {
      const { bids, asks } = bookAt(market, listing.name, market.nowOf(listing.name), 20);
      socket.send({ lastUpdateId: clock.now(), bids: levelTexts(bids), asks: levelTexts(asks) });
    };
    push();
    return clock.every(DEPTH_MS, push);
  }

  const farewell = () => ({ e: "serverShutdown", E: clock.now() });

  return createVenue({ host: HOSTS.binanceRest, rest, open, farewell });
}

/** Formats a price or an amount. Binance always sends eight decimals, even for a removed level. */
const amountText = (value: number) => value.toFixed(8);

const levelTexts = (levels: ReadonlyMap<number, number>): string[][] =>
  Array.from(levels, ([price, size]) => [amountText(price), amountText(size)]);

const symbolOf = (listing: Listing) => `${listing.name}T`;
const refusal = (code: number, msg: string): Answer => ({ status: 400, body: { code, msg } });

function klineRow(listing: Listing, timeframe: Timeframe, [time, o, h, l, c, v]: Bar): (string | number)[] {
  const typical = (h + l + c) / 3;
  // Assume that most of the volume in a rising candle was bought, and in a falling candle was sold.
  const bought = v * (0.5 + (h > l ? (0.3 * (c - o)) / (h - l) : 0));
  const close = bucketEnd(timeframe, time * 1000);
  return [
    time * 1000,
    amountText(o),
    amountText(h),
    amountText(l),
    amountText(c),
    amountText(v),
    close - 1,
    (v * typical).toFixed(2),
    Math.ceil(v / (listing.dailyVolume / 700_000)),
    amountText(bought),
    (bought * typical).toFixed(2),
    "0",
  ];
}
