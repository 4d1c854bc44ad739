import { HOSTS } from "../../src/page-api/hosts";
import type { Answer } from "../http";
import type { PriceProcess } from "../market";
import type { Book } from "../market/book";
import type { Listing } from "../market/listings";
import { liquidationsBetween, tradesBetween } from "../market/tape";
import type { Clock } from "../types";
import { NumberedBook } from "./numbered-book";
import { contractValue, pairOf, pairs, priceText } from "./pairs";
import { createVenue, type Feeds, type Venue } from "./venue";

const SHARE = 0.5;
const BOOK_SIZE = 400;
const SWAP = "-SWAP";

const REPEATED_MS = 30_000;
/** If the order book doesn't change for this long, an update without changes is sent. */
const QUIET_MS = 60_000;

export interface OkxBooks {
  /** True if the `books` channel begins with a snapshot. Otherwise the client must request the whole order book. */
  beginWhole: boolean;
  /** Restarts the sequence numbers of all order books at 0, as the exchange may do after maintenance. */
  renumber(): void;
}

export interface Okx extends Venue {
  readonly books: OkxBooks;
}

interface Channel {
  channel: string;
  instId?: string;
  instType?: string;
}

export function createOkx(market: PriceProcess, clock: Clock): Okx {
  const known = new Map<string, NumberedBook>();
  const books: OkxBooks = {
    beginWhole: false,
    renumber: () => {
      for (const book of known.values()) book.renumber();
    },
  };
  const bookOf = (instId: string, listing: Listing) => {
    const book = known.get(instId) ?? new NumberedBook(market, clock, listing, BOOK_SIZE, SHARE);
    known.set(instId, book);
    return book;
  };

  function rest(path: string, query: URLSearchParams): Answer {
    if (path === "/api/v5/market/books") return wholeBook(query.get("instId") ?? "", Number(query.get("sz") ?? 1));
    if (path !== "/api/v5/public/instruments")
      return { status: 404, body: { code: "404", msg: "Not Found", data: [] } };
    if (query.get("instType") !== "SWAP") return { body: { code: "0", msg: "", data: [] } };
    const data = pairs(market).map(({ listing }) => ({
      instId: swapOf(listing),
      ctVal: String(contractValue(listing)),
    }));
    return { body: { code: "0", msg: "", data } };
  }

  function wholeBook(instId: string, size: number): Answer {
    const listing = listingOf(instId);
    if (!listing) return { body: { code: "51001", msg: "Instrument ID doesn't exist", data: [] } };
    const { bids, asks, last } = bookOf(instId, listing).readNow();
    const sideOf = (levels: Map<number, number>) => levelsOf(instId, listing, levels).slice(0, size);
    const book = { asks: sideOf(asks), bids: sideOf(bids), ts: String(clock.now()), seqId: last };
    return { body: { code: "0", msg: "", data: [book] } };
  }

  function listingOf(instId: string): Listing | undefined {
    const listing = pairOf(market, instId.replace(SWAP, "").replace("-", ""));
    return listing?.kind === "crypto" ? listing : undefined;
  }

  function open(path: string, socket: Feeds) {
    if (path !== "/ws/v5/public") return undefined;
    return (text: string) => {
      const message = JSON.parse(text) as { op?: string; args?: Channel[] };
      if (message.op !== "subscribe") return;
      for (const arg of message.args ?? []) {
        const end = follow(arg, socket);
        if (end) socket.onEnd(end);
        else socket.send({ event: "error", code: "60018", msg: `Wrong URL or channel:${arg.channel} doesn't exist` });
      }
    };
  }

  function follow(arg: Channel, socket: Feeds): (() => void) | undefined {
    const { instId = "" } = arg;
    const listing = listingOf(instId);
    const acknowledge = () => socket.send({ event: "subscribe", arg });
    if (arg.channel === "liquidation-orders" && arg.instType === "SWAP") {
      acknowledge();
      return followLiquidations(arg, socket);
    }
    if (!listing || (arg.channel !== "trades" && arg.channel !== "books")) return undefined;
    acknowledge();
    return arg.channel === "trades"
      ? followTrades(listing, instId, arg, socket)
      : followBook(listing, instId, arg, socket);
  }

  function followTrades(listing: Listing, instId: string, arg: Channel, socket: Feeds): () => void {
    const unit = unitOf(instId, listing);
    let seen = market.nowOf(listing.name);
    return clock.every(100, () => {
      const now = market.nowOf(listing.name);
      const trades = tradesBetween(market, listing.name, seen + 1, now);
      seen = now;
      if (trades.length === 0) return;
      const data = trades.map(({ id, price, size, side, time }) => ({
        instId,
        tradeId: String(id),
        px: priceText(listing, price),
        sz: amountText(size / unit),
        side,
        ts: String(time),
      }));
      socket.send({ arg, data });
    });
  }

  function followBook(listing: Listing, instId: string, arg: Channel, socket: Feeds): () => void {
    const book = bookOf(instId, listing);
    let seqId = -1;
    let toldAt = clock.now();
    const push = (action: string, { bids, asks, last }: Book & { last: number }) => {
      const [prevSeqId, ts] = [seqId, String(clock.now())];
      seqId = last;
      toldAt = clock.now();
      const sides = { asks: levelsOf(instId, listing, asks), bids: levelsOf(instId, listing, bids) };
      socket.send({ arg, action, data: [{ ...sides, ts, seqId, prevSeqId }] });
    };
    const end = book.follow((change) => {
      if (change.last !== change.before || clock.now() - toldAt >= QUIET_MS) push("update", change);
    });
    const whole = book.read();
    if (books.beginWhole) push("snapshot", whole);
    else seqId = whole.last;
    return end;
  }

  function followLiquidations(arg: Channel, socket: Feeds): () => void {
    // The first message repeats the liquidations of the last 30 s.
    let seen = clock.now() - REPEATED_MS;
    return clock.every(1000, () => {
      const now = clock.now();
      for (const { listing } of pairs(market)) {
        const details = liquidationsBetween(market, listing.name, seen + 1, now).map(({ side, price, size, time }) => ({
          // In some accounts, both sides share one position, which is called "net".
          posSide: time % 3 === 0 ? "net" : side,
          side: side === "long" ? "sell" : "buy",
          bkPx: priceText(listing, price),
          sz: amountText(size / contractValue(listing)),
          ts: String(time),
        }));
        if (details.length === 0) continue;
        socket.send({
          arg,
          data: [{ instId: swapOf(listing), instFamily: familyOf(listing), instType: "SWAP", details }],
        });
      }
      seen = now;
    });
  }

  const farewell = () => ({
    event: "notice",
    code: "64008",
    msg: "The connection will soon be closed for a service upgrade. Please reconnect.",
    connId: "a4d3ae55",
  });

  return { ...createVenue({ host: HOSTS.okxRest, rest, open, farewell }), books };
}

const familyOf = (listing: Listing) => `${listing.assets[0]}-USDT`;
const swapOf = (listing: Listing) => familyOf(listing) + SWAP;

/** Returns how many coins the size 1 means. Swaps are traded in contracts, everything else in coins. */
const unitOf = (instId: string, listing: Listing) => (instId.endsWith(SWAP) ? contractValue(listing) : 1);

function levelsOf(instId: string, listing: Listing, levels: ReadonlyMap<number, number>): string[][] {
  const unit = unitOf(instId, listing);
  return Array.from(levels, ([price, size]) => [
    priceText(listing, price),
    size === 0 ? "0" : amountText(size / unit),
    "0",
    size === 0 ? "0" : "1",
  ]);
}

/** Formats an amount. The result is never "0", because a level with size 0 would count as removed. */
const amountText = (amount: number) => String(Math.max(Number(amount.toPrecision(6)), 0.000001));
