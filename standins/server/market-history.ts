import type { PriceProcess } from "../market";
import { bookAt } from "../market/book";
import type { Listing } from "../market/listings";
import { liquidationsBetween } from "../market/tape";
import type { Clock } from "../types";
import { type Call, type Routes, refuse, text } from "./routes";

const MINUTE = 60_000;
const STEPS: Readonly<Record<string, number>> = { "1m": MINUTE, "1h": 60 * MINUTE };
/** The time in ms between two recorded states of the order book's best levels. */
const BOOK_STEP = 5000;
const BANDS_A_PAGE = 300;
const BOOKS_A_PAGE = 500;
const EVENTS_A_PAGE = 1000;
const BAND_REACH = 0.12;
/**
 * The markets whose order books are recorded. The order sizes are added up in price bands of this width, in US dollars.
 */
const BAND_SIZES = new Map([
  ["BTCUSD", 20],
  ["ETHUSD", 1],
]);
/**
 * Bitget's share of the whole market's volume. The best levels are recorded only at Bitget, so they contain only this
 * share of the orders.
 */
const TOP_SHARE = 0.4;

/** [price, quantity] */
type Level = [string, string];

interface Frame {
  ts: number;
  mid: number;
  b: Level[];
  a: Level[];
}

/**
 * The routes for recorded order books and liquidations. An answer has `truncated: true` if it doesn't contain all
 * records of the requested time span.
 */
export function marketHistoryRoutes(market: PriceProcess, clock: Clock): Routes {
  const known = new Map<string, Frame>();

  /** Returns the listing of the request's symbol. Some routes use the exchanges' names ("BTCUSDT"), others "BTCUSD". */
  const listingOf = ({ query }: Call, suffix: string) => {
    const symbol = text(query.get("symbol"));
    const listing = symbol.endsWith(suffix) ? market.listing(symbol) : undefined;
    return listing && BAND_SIZES.has(listing.name) ? listing : undefined;
  };
  const rangeOf = ({ query }: Call): [from: number, to: number] => {
    const [from, to] = [Number(query.get("from")), Number(query.get("to"))];
    return [Math.max(from, clock.now() - 90 * 1440 * MINUTE), Math.min(to, clock.now())];
  };

  function framesOf(call: Call, step: number, most: number, make: (ts: number) => Frame) {
    const [from, to] = rangeOf(call);
    const first = Math.ceil(from / step) * step;
    const count = Math.max(0, Math.floor((to - first) / step) + 1);
    const frames = Array.from({ length: Math.min(most, count) }, (_, index) => make(first + index * step));
    return { frames, truncated: count > most };
  }

  function bandsAt(listing: Listing, ts: number): Frame {
    const key = `${listing.name} ${ts}`;
    const frame = known.get(key) ?? bandsOf(market, listing, ts);
    if (known.size > 10_000) known.clear();
    known.set(key, frame);
    return frame;
  }

  return {
    // Returns the futures order book of all exchanges together. Here, this is the whole order book of the simulated
    // market.
    "GET /api/market/live/gesamtbuch": ({ query }) => {
      const listing = market.listing(text(query.get("symbol")));
      if (!listing || !BAND_SIZES.has(listing.name)) return refuse(404, "not_found");
      const { bids, asks } = bookAt(market, listing.name, clock.now(), 1000);
      return { body: { ok: true, ts: clock.now(), mid: midOf(bids, asks), b: levelsOf(bids), a: levelsOf(asks) } };
    },
    "GET /api/market/history/orderbook-bands": (call) => {
      const step = STEPS[text(call.query.get("resolution"))];
      const listing = listingOf(call, "USDT");
      if (!step || !listing) return refuse(400, "invalid_symbol");
      const page = framesOf(call, step, BANDS_A_PAGE, (ts) => bandsAt(listing, ts));
      return { body: { ok: true, bucketSize: BAND_SIZES.get(listing.name), ...page } };
    },
    "GET /api/market/history/orderbook": (call) => {
      const listing = listingOf(call, "USD");
      if (!listing || text(call.query.get("source")) !== "bitget") return refuse(400, "invalid_params");
      const page = framesOf(call, BOOK_STEP, BOOKS_A_PAGE, (ts) => {
        const { bids, asks } = bookAt(market, listing.name, ts, 50, TOP_SHARE);
        return { ts, mid: midOf(bids, asks), b: levelsOf(bids), a: levelsOf(asks) };
      });
      return { body: { ok: true, ...page } };
    },
    "GET /api/market/history/liquidations": (call) => {
      const listing = market.listing(text(call.query.get("symbol")));
      const [from, to] = rangeOf(call);
      const all = listing ? liquidationsBetween(market, listing.name, from, to) : [];
      const events = all.slice(0, EVENTS_A_PAGE).map(({ side, price, size, time }) => ({
        instId: `${listing?.assets[0]}-USDT-SWAP`,
        ts: time,
        price,
        side,
        notionalUsdt: size * price,
      }));
      return { body: { ok: true, events, truncated: all.length > EVENTS_A_PAGE } };
    },
  };
}

/** Returns the order book with the sizes summed in price bands. Includes only prices near the current price. */
function bandsOf(market: PriceProcess, listing: Listing, ts: number): Frame {
  const { bids, asks } = bookAt(market, listing.name, ts);
  const mid = midOf(bids, asks);
  const size = BAND_SIZES.get(listing.name) ?? 1;
  const bands = (levels: Map<number, number>) => {
    const sums = new Map<number, number>();
    for (const [price, quantity] of levels) {
      if (Math.abs(price - mid) > BAND_REACH * mid) continue;
      const band = Math.floor(price / size + 1e-9) * size;
      sums.set(band, (sums.get(band) ?? 0) + quantity);
    }
    return levelsOf(sums);
  };
  return { ts, mid, b: bands(bids), a: bands(asks) };
}

/** Returns the levels in no useful order and as strings, because the server promises neither an order nor numbers. */
const levelsOf = (levels: ReadonlyMap<number, number>): Level[] =>
  [...levels].reverse().map(([price, quantity]) => [String(price), String(quantity)]);

const midOf = (bids: Map<number, number>, asks: Map<number, number>) =>
  ((bids.keys().next().value ?? 0) + (asks.keys().next().value ?? 0)) / 2;
