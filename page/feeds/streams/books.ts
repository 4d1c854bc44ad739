import { isRecord } from "../../../src/page-api/is-record";
import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { isPositive } from "../../state/numbers";
import { steadyNow, worldTime } from "../../state/when";
import { BookChecksum } from "../books/book-checksum";
import { parseChannelDiff } from "../books/depth-records";
import { OrderBookState } from "../books/order-book-state";
import { WholeBookRequest } from "../books/whole-book-request";
import {
  BITGET_FUTURES_STREAM_SYMBOLS,
  BITGET_SPOT_STREAM_SYMBOLS,
  binanceDepthSymbolOf,
  entryIn,
  okxInstId,
  venueIdOf,
} from "../catalogue";
import { BINANCE_STREAM_BASE, OKX_BOOK_URL } from "../endpoints";
import { bitgetWire, channelData, okxWire, SocketStream, type StreamWire } from "../lines/socket-stream";
import { numberOf } from "../numbers";
import { contractSizeOf } from "./okx-contracts";

export interface BookLevel {
  price: number;
  /** The quantity in coins. */
  volume: number;
}

export interface BookSnapshot {
  symbol: string;
  /** The best price comes first, on both sides. */
  bids: BookLevel[];
  asks: BookLevel[];
  /** The time in ms. */
  ts: number;
  /** The number of the update. Only Bitget's spot market sends it. */
  seq?: number;
}

const BITGET_BOOK_CHANNELS: Readonly<Record<string, string>> = { "5": "books5", "15": "books15", "50": "books" };
/** How many levels of each side OKX's channel covers. */
const OKX_BOOK_LEVELS = 400;
/** While a book doesn't change, OKX confirms it only once in this time. */
const OKX_QUIET_MS = 60_000;
export const DEPTH20_EMIT_MS = 1000;

export abstract class BookStream extends SocketStream<BookSnapshot> {
  onBook(callback: (book: BookSnapshot) => void): this {
    this.callback = callback;
    return this;
  }
}

/** Streams an order book from a channel that sends the whole book once, and then only changes. */
abstract class IncrementalBookStream extends BookStream {
  protected readonly book = new OrderBookState();

  constructor(
    symbol: string,
    wire: StreamWire | null,
    private readonly _channel: string,
  ) {
    super(symbol, wire);
  }

  /** Returns how many coins a size of 1 in the exchange's data stands for, or null if that isn't known yet. */
  protected unit(): number | null {
    return 1;
  }

  protected extras(_entry: Record<string, unknown>): { seq?: number } {
    return {};
  }

  /**
   * Returns true if the push contains a checksum that doesn't fit the book. Override this if the exchange sends
   * checksums.
   */
  protected disagrees(
    _entry: Record<string, unknown>,
    _bids: readonly BookLevel[],
    _asks: readonly BookLevel[],
  ): boolean {
    return false;
  }

  /**
   * Called when the whole book or a change to it is missing. Reconnects, because a new connection starts with a whole
   * book.
   */
  protected renewBook(): void {
    this.renewLine();
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, this._channel);
    const entry = push?.data[0];
    if (!push || !isRecord(entry)) return;
    if (push.action !== "update") this.takeWhole(entry);
    // Ignore an outdated change. A stream that receives only such changes then counts as silent and reconnects.
    else if (this.book.handleDiff(parseChannelDiff(entry)) === "dropped") return;
    if (this.book.isSynced()) this.show(entry);
    else this.renewBook();
  }

  /**
   * Replaces the book by the whole book in `entry`, and applies the changes that had to wait for this book. Returns
   * false if a change is missing.
   */
  protected takeWhole(entry: Record<string, unknown>): boolean {
    const { u: lastUpdateId, b: bids, a: asks } = parseChannelDiff(entry);
    this.book.clear();
    return this.book.applySnapshot({ lastUpdateId, bids, asks });
  }

  protected show(entry: Record<string, unknown>): void {
    const unit = this.unit();
    if (unit === null) return;
    const bids = levelsOf(this.book.getBids(), unit).sort(dearestFirst);
    const asks = levelsOf(this.book.getAsks(), unit).sort(cheapestFirst);
    // In a real market, every bid is lower than every ask. So if they overlap, the book is wrong.
    const isCrossed = bids[0] && asks[0] && bids[0].price >= asks[0].price;
    if (this.disagrees(entry, bids, asks) || isCrossed) {
      // A change must have been lost, so load the whole book again.
      this.book.markUnsynced();
      this.renewBook();
      return;
    }
    this.heard();
    const ts = numberOf(entry.ts);
    this.callback?.({
      symbol: this.symbol,
      bids,
      asks,
      ts: isPositive(ts) ? ts : worldTime(),
      ...this.extras(entry),
    });
  }

  protected override opened(): void {
    this.book.markUnsynced();
  }
}

abstract class BitgetBookStream extends IncrementalBookStream {
  private readonly _checksum = new BookChecksum();

  constructor(symbol: string, instType: string, instId: string | null, depth: string) {
    const channel = entryIn(BITGET_BOOK_CHANNELS, depth) ?? "books15";
    super(symbol, instId ? bitgetWire({ instType, channel, instId }) : null, channel);
  }

  protected override takeWhole(entry: Record<string, unknown>): boolean {
    this._checksum.begin();
    return super.takeWhole(entry);
  }

  protected override disagrees(...push: Parameters<BookChecksum["disagrees"]>): boolean {
    return this._checksum.disagrees(...push);
  }
}

export class BitgetSpotBookStream extends BitgetBookStream {
  constructor(symbol: string, depth = "15") {
    super(symbol, "SPOT", venueIdOf(BITGET_SPOT_STREAM_SYMBOLS, symbol), depth);
  }

  protected override extras({ seq }: Record<string, unknown>): { seq?: number } {
    const number = numberOf(seq);
    return Number.isFinite(number) ? { seq: number } : {};
  }
}

export class BitgetFuturesBookStream extends BitgetBookStream {
  constructor(symbol: string, depth = "15") {
    super(symbol, "USDT-FUTURES", venueIdOf(BITGET_FUTURES_STREAM_SYMBOLS, symbol), depth);
  }
}

/** OKX may start the channel with the whole book. If it doesn't, the whole book must be requested. */
export class OkxBookStream extends IncrementalBookStream {
  private readonly _instId: string;
  private readonly _whole: WholeBookRequest;
  /** When OKX last sent or confirmed the book, by `steadyNow`. */
  private _confirmedAt = Number.NEGATIVE_INFINITY;

  constructor(symbol: string, market: CryptoMarket) {
    const instId = okxInstId(symbol, market);
    super(symbol, instId ? okxWire({ channel: "books", instId }) : null, "books");
    this._instId = instId ?? "";
    const url = `${OKX_BOOK_URL}?instId=${instId}&sz=${OKX_BOOK_LEVELS}&source=0`;
    this._whole = new WholeBookRequest(url, (answer) => this._join(answer));
  }

  protected override unit(): number | null {
    return contractSizeOf(this._instId);
  }

  protected override renewBook(): void {
    this._whole.ask();
  }

  protected override show(entry: Record<string, unknown>): void {
    this._confirmedAt = steadyNow();
    super.show(entry);
  }

  /**
   * While the book doesn't change, OKX sends only a confirmation of the book once a minute. So an answer to a ping
   * counts as data if the book was sent or confirmed recently.
   */
  protected override ponged(): void {
    if (steadyNow() - this._confirmedAt <= OKX_QUIET_MS) this.heard();
  }

  protected override teardown(isEnd: boolean): void {
    if (isEnd) this._whole.end();
    super.teardown(isEnd);
  }

  private _join(answer: unknown): boolean {
    if (this.book.isSynced()) return true;
    const entry = isRecord(answer) && Array.isArray(answer.data) ? answer.data[0] : null;
    if (!this.isOpen || !isRecord(entry) || !Number.isFinite(numberOf(entry.seqId))) return false;
    if (!this.takeWhole(entry)) return false;
    this.show(entry);
    return true;
  }
}

/**
 * Streams the best 20 levels of each side. Binance sends ten books a second. Only the newest is passed on, once a
 * second, so that the page has less to do.
 */
export class BinancePartialBookStream extends BookStream {
  private _pending: BookSnapshot | undefined;
  private _emitTimer: ReturnType<typeof setTimeout> | undefined;
  private _lastEmit = 0;

  constructor(symbol: string) {
    const id = binanceDepthSymbolOf(symbol);
    super(symbol, id ? { address: `${BINANCE_STREAM_BASE}/${id}@depth20@100ms` } : null);
  }

  protected override handleMessage(message: unknown): void {
    const { bids, asks } = (message ?? {}) as Record<string, unknown>;
    if (!Array.isArray(bids) || !Array.isArray(asks)) return;
    this.heard();
    const book = {
      symbol: this.symbol,
      bids: parseLevels(bids).sort(dearestFirst),
      asks: parseLevels(asks).sort(cheapestFirst),
      ts: worldTime(),
    };
    if (book.bids.length + book.asks.length > 0) this._queueEmit(book);
  }

  protected override teardown(isEnd: boolean): void {
    clearTimeout(this._emitTimer);
    this._emitTimer = undefined;
    this._pending = undefined;
    super.teardown(isEnd);
  }

  private _queueEmit(book: BookSnapshot): void {
    this._pending = book;
    this._emitTimer ??= setTimeout(
      () => {
        const newest = this._pending;
        this._emitTimer = undefined;
        this._pending = undefined;
        if (!newest || !this.callback) return;
        this._lastEmit = steadyNow();
        this.callback(newest);
      },
      Math.max(0, this._lastEmit + DEPTH20_EMIT_MS - steadyNow()),
    );
  }
}

function parseLevels(levels: readonly unknown[]): BookLevel[] {
  return levels.flatMap((level) => {
    const [price, volume] = Array.isArray(level) ? [numberOf(level[0]), numberOf(level[1])] : [0, 0];
    return isPositive(price) && isPositive(volume) ? [{ price, volume }] : [];
  });
}

const levelsOf = (side: ReadonlyMap<number, number>, unit: number): BookLevel[] =>
  Array.from(side, ([price, size]) => ({ price, volume: size * unit }));
const dearestFirst = (a: BookLevel, b: BookLevel) => b.price - a.price;
const cheapestFirst = (a: BookLevel, b: BookLevel) => a.price - b.price;
