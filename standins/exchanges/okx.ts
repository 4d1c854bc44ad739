import { HOSTS } from "../../src/page-api/hosts";
import type { Answer } from "../http";
import type { PriceProcess } from "../market";
import { type Book, bookAt } from "../market/book";
import type { Listing } from "../market/listings";
import { liquidationsBetween, tradesBetween } from "../market/tape";
import type { Clock } from "../types";
import { changesOf } from "./levels";
import { contractValue, pairOf, pairs, priceText } from "./pairs";
import { createVenue, type Feeds, type Venue } from "./venue";

const SHARE = 0.5;
const BOOK_SIZE = 400;
const SWAP = "-SWAP";

interface Channel {
  channel: string;
  instId?: string;
  instType?: string;
}

export function createOkx(market: PriceProcess, clock: Clock): Venue {
  function rest(path: string, query: URLSearchParams): Answer {
    if (path !== "/api/v5/public/instruments")
      return { status: 404, body: { code: "404", msg: "Not Found", data: [] } };
    if (query.get("instType") !== "SWAP") return { body: { code: "0", msg: "", data: [] } };
    const data = pairs(market).map(({ listing }) => ({
      instType: "SWAP",
      instId: swapOf(listing),
      instFamily: familyOf(listing),
      ctVal: String(contractValue(listing)),
      ctValCcy: listing.assets[0],
      settleCcy: "USDT",
      state: "live",
    }));
    return { body: { code: "0", msg: "", data } };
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
    const listing = pairOf(market, arg.instId?.replace(SWAP, "").replace("-", "") ?? null);
    const acknowledge = () => socket.send({ event: "subscribe", arg });
    if (arg.channel === "liquidation-orders" && arg.instType === "SWAP") {
      acknowledge();
      return followLiquidations(arg, socket);
    }
    if (listing?.kind !== "crypto" || (arg.channel !== "trades" && arg.channel !== "books")) return undefined;
    acknowledge();
    // A swap is traded in contracts, a coin in itself.
    const unit = arg.instId?.endsWith(SWAP) ? contractValue(listing) : 1;
    return arg.channel === "trades" ? followTrades(listing, unit, arg, socket) : followBook(listing, unit, arg, socket);
  }

  function followTrades(listing: Listing, unit: number, arg: Channel, socket: Feeds): () => void {
    let seen = market.nowOf(listing.name);
    return clock.every(100, () => {
      const now = market.nowOf(listing.name);
      const trades = tradesBetween(market, listing.name, seen + 1, now);
      seen = now;
      if (trades.length === 0) return;
      const data = trades.map(({ id, price, size, side, time }) => ({
        instId: arg.instId,
        tradeId: String(id),
        px: priceText(listing, price),
        sz: amountText(size / unit),
        side,
        ts: String(time),
      }));
      socket.send({ arg, data });
    });
  }

  function followBook(listing: Listing, unit: number, arg: Channel, socket: Feeds): () => void {
    let book: Book | undefined;
    let seqId = -1;
    const texts = (levels: Map<number, number>) =>
      Array.from(levels, ([price, size]) => [
        priceText(listing, price),
        size === 0 ? "0" : amountText(size / unit),
        "0",
        size === 0 ? "0" : "1",
      ]);
    const push = () => {
      const next = bookAt(market, listing.name, market.nowOf(listing.name), BOOK_SIZE, SHARE);
      const bids = book ? changesOf(book.bids, next.bids) : next.bids;
      const asks = book ? changesOf(book.asks, next.asks) : next.asks;
      const action = book ? "update" : "snapshot";
      book = next;
      if (bids.size + asks.size === 0) return;
      const [prevSeqId, ts] = [seqId, String(clock.now())];
      // The numbers rise, though not one by one.
      seqId += 3;
      socket.send({ arg, action, data: [{ bids: texts(bids), asks: texts(asks), ts, seqId, prevSeqId }] });
    };
    push();
    return clock.every(100, push);
  }

  function followLiquidations(arg: Channel, socket: Feeds): () => void {
    let seen = clock.now();
    return clock.every(1000, () => {
      const now = clock.now();
      for (const { listing } of pairs(market)) {
        const details = liquidationsBetween(market, listing.name, seen + 1, now).map(({ side, price, size, time }) => ({
          posSide: side,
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

  return createVenue({ host: HOSTS.okxRest, rest, open, farewell });
}

const familyOf = (listing: Listing) => `${listing.assets[0]}-USDT`;
const swapOf = (listing: Listing) => familyOf(listing) + SWAP;

/** Never so little that it reads as nothing. */
const amountText = (amount: number) => String(Math.max(Number(amount.toPrecision(6)), 0.000001));
