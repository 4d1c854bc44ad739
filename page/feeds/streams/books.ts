import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { isPositive } from "../../state/numbers";
import {
  BITGET_FUTURES_STREAM_SYMBOLS,
  BITGET_SPOT_STREAM_SYMBOLS,
  binanceDepthSymbolOf,
  entryIn,
  okxInstId,
} from "../catalogue";
import { BINANCE_STREAM_BASE } from "../endpoints";
import { numberOf } from "../numbers";
import { contractSizeOf } from "./okx-contracts";
import { bitgetWire, channelData, okxWire, SocketStream, type StreamWire } from "./socket-stream";

export interface BookLevel {
  price: number;
  /** Coins. */
  volume: number;
}

export interface BookSnapshot {
  symbol: string;
  /** Best first, as the asks. */
  bids: BookLevel[];
  asks: BookLevel[];
  /** ms */
  ts: number;
  /** Bitget spot only. */
  seq?: number;
}

type PriceMap = Map<number, number>;

const BITGET_BOOK_CHANNELS: Readonly<Record<string, string>> = { "5": "books5", "15": "books15", "50": "books" };
export const DEPTH20_EMIT_MS = 1000;

export abstract class BookStream extends SocketStream<BookSnapshot> {
  onBook(callback: (book: BookSnapshot) => void): this {
    this.callback = callback;
    return this;
  }
}

/** A book that a first push gives whole and later ones change. */
abstract class IncrementalBookStream extends BookStream {
  private readonly _bids: PriceMap = new Map();
  private readonly _asks: PriceMap = new Map();
  /** Every push since the line opened is in it. Else it would be a book of a few changed levels, or keep orders that left. */
  private _isWhole = false;

  constructor(
    symbol: string,
    wire: StreamWire | null,
    private readonly _channel: string,
  ) {
    super(symbol, wire);
  }

  /** Coins per unit of size; null while that is not known. */
  protected unit(): number | null {
    return 1;
  }

  protected extras(_entry: Record<string, unknown>): { seq?: number } {
    return {};
  }

  /** False when the exchange says that another push came between this one and the last. */
  protected isNext(_entry: Record<string, unknown>): boolean {
    return true;
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, this._channel);
    if (!push?.data[0]) return;
    const unit = this.unit();
    if (unit === null) {
      this._isWhole = false;
      return;
    }
    const entry = push.data[0] as Record<string, unknown>;
    const isUpdate = push.action === "update";
    const isNext = this.isNext(entry);
    if (isUpdate && !(this._isWhole && isNext)) {
      this.renewLine();
      return;
    }
    this._isWhole = true;
    this.heard();
    if (!isUpdate) this._clear();
    applyBookLevels(this._bids, entry.bids, unit);
    applyBookLevels(this._asks, entry.asks, unit);
    const bids = levelsOf(this._bids).sort(dearestFirst);
    const asks = levelsOf(this._asks).sort(cheapestFirst);
    if (bids[0] && asks[0] && bids[0].price >= asks[0].price) {
      // No market trades like that: a change was lost, and only a new socket brings the whole book again.
      this.renewLine();
      return;
    }
    const ts = numberOf(entry.ts);
    this.callback?.({
      symbol: this.symbol,
      bids,
      asks,
      ts: isPositive(ts) ? ts : Date.now(),
      ...this.extras(entry),
    });
  }

  protected override opened(): void {
    super.opened();
    this._isWhole = false;
  }

  protected override teardown(isEnd: boolean): void {
    this._clear();
    super.teardown(isEnd);
  }

  private _clear(): void {
    this._bids.clear();
    this._asks.clear();
  }
}

abstract class BitgetBookStream extends IncrementalBookStream {
  constructor(symbol: string, instType: string, instId: string | null, depth: string) {
    const channel = entryIn(BITGET_BOOK_CHANNELS, depth) ?? "books15";
    super(symbol, instId ? bitgetWire({ instType, channel, instId }) : null, channel);
  }
}

export class BitgetSpotBookStream extends BitgetBookStream {
  constructor(symbol: string, depth = "15") {
    super(symbol, "SPOT", entryIn(BITGET_SPOT_STREAM_SYMBOLS, symbol), depth);
  }

  protected override extras({ seq }: Record<string, unknown>): { seq?: number } {
    const number = numberOf(seq);
    return Number.isFinite(number) ? { seq: number } : {};
  }
}

export class BitgetFuturesBookStream extends BitgetBookStream {
  constructor(symbol: string, depth = "15") {
    super(symbol, "USDT-FUTURES", entryIn(BITGET_FUTURES_STREAM_SYMBOLS, symbol), depth);
  }
}

export class OkxBookStream extends IncrementalBookStream {
  private readonly _instId: string;
  private _lastId: unknown;

  constructor(symbol: string, market: CryptoMarket) {
    const instId = okxInstId(symbol, market);
    super(symbol, instId ? okxWire({ channel: "books", instId }) : null, "books");
    this._instId = instId ?? "";
  }

  protected override unit(): number | null {
    return contractSizeOf(this._instId);
  }

  protected override isNext({ seqId, prevSeqId }: Record<string, unknown>): boolean {
    const isNext = prevSeqId === undefined || prevSeqId === this._lastId;
    this._lastId = seqId;
    return isNext;
  }
}

/** The best 20 levels, pushed whole ten times a second and handed on once. */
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
    const now = Date.now();
    this.heard();
    const book = {
      symbol: this.symbol,
      bids: parseLevels(bids).sort(dearestFirst),
      asks: parseLevels(asks).sort(cheapestFirst),
      ts: now,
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
        this._lastEmit = Date.now();
        this.callback(newest);
      },
      Math.max(0, this._lastEmit + DEPTH20_EMIT_MS - Date.now()),
    );
  }
}

/** Lays levels of [price, size] over a book; a size of 0 takes its price out. */
export function applyBookLevels(book: PriceMap, levels: unknown, factor = 1): void {
  if (!Array.isArray(levels)) return;
  for (const level of levels) {
    if (!Array.isArray(level)) continue;
    const price = numberOf(level[0]);
    const size = numberOf(level[1]);
    if (!Number.isFinite(price) || !Number.isFinite(size)) continue;
    if (size > 0) book.set(price, size * factor);
    else book.delete(price);
  }
}

function parseLevels(levels: readonly unknown[]): BookLevel[] {
  return levels.flatMap((level) => {
    const [price, volume] = Array.isArray(level) ? [numberOf(level[0]), numberOf(level[1])] : [0, 0];
    return isPositive(price) && isPositive(volume) ? [{ price, volume }] : [];
  });
}

const levelsOf = (book: PriceMap): BookLevel[] => Array.from(book, ([price, volume]) => ({ price, volume }));
const dearestFirst = (a: BookLevel, b: BookLevel) => b.price - a.price;
const cheapestFirst = (a: BookLevel, b: BookLevel) => a.price - b.price;
