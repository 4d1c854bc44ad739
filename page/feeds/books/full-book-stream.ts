import { worldTime } from "../../state/when";
import { binanceDepthSymbolOf } from "../catalogue";
import { BINANCE_DEPTH_URL, BINANCE_STREAM_BASE } from "../endpoints";
import { SocketStream } from "../lines/socket-stream";
import { parseDepthDiff, parseDepthSnapshot } from "./depth-records";
import { OrderBookState } from "./order-book-state";
import { WholeBookRequest } from "./whole-book-request";

const FULL_BOOK_EMIT_MS = 1000;
const FULL_BOOK_RECONNECT_DELAYS_MS = [1000, 2000, 5000, 10_000] as const;
const SLOWEST_RECONNECT_MS = 15_000;
const FULL_BOOK_WATCHDOG_MS = 5000;
const SNAPSHOT_LEVELS = 5000;

export interface FullBookSnapshot {
  /** The time in ms. */
  ts: number;
  /** Null if the book is empty. */
  mid: number | null;
  /** The quantity by price. Listeners must read these maps at once, because they are the live book and will change. */
  bids: ReadonlyMap<number, number>;
  asks: ReadonlyMap<number, number>;
  synced: true;
  levelCount: number;
}

type Listener = (book: FullBookSnapshot) => void;

/**
 * Keeps the whole order book of one symbol. Stores the changes until a snapshot of the book has loaded. If a change is
 * missing, requests a new snapshot. Unlike other streams, this one never gives up.
 */
export class BinanceFullBookStream extends SocketStream<FullBookSnapshot> {
  protected override readonly watchdogMs = FULL_BOOK_WATCHDOG_MS;
  private readonly _snapshot: WholeBookRequest;
  private readonly _state = new OrderBookState();
  private readonly _listeners = new Set<Listener>();
  private _emitTimer: ReturnType<typeof setInterval> | undefined;

  constructor(symbol: string) {
    const id = binanceDepthSymbolOf(symbol);
    super(symbol, id ? { address: `${BINANCE_STREAM_BASE}/${id}@depth@100ms` } : null);
    const url = `${BINANCE_DEPTH_URL}?symbol=${id?.toUpperCase()}&limit=${SNAPSHOT_LEVELS}`;
    this._snapshot = new WholeBookRequest(url, (answer) => this._join(answer));
  }

  addListener(listener: Listener): () => void {
    // Wrap the listener in a new function, so that the same listener can be added twice.
    const own: Listener = (book) => listener(book);
    this._listeners.add(own);
    return () => this._listeners.delete(own);
  }

  override connect(): void {
    if (!this.closedByUser) this._emitTimer ??= setInterval(() => this._emit(), FULL_BOOK_EMIT_MS);
    super.connect();
  }

  protected override opened(): void {
    this.listen();
    this._state.markUnsynced();
  }

  /** Stops sending the book to the listeners until a new snapshot has loaded, because the old book is outdated. */
  protected override closed(): void {
    this._state.markUnsynced();
  }

  protected override handleMessage(message: unknown): void {
    this.heard();
    const diff = parseDepthDiff(message);
    if (diff && this._state.handleDiff(diff) === "buffered") this._snapshot.ask();
  }

  protected override watchdog(): void {
    if (!this.hasFallenSilent()) return;
    this.listen();
    this.renewLine();
  }

  protected override reconnectDelay(attempts: number): number {
    return FULL_BOOK_RECONNECT_DELAYS_MS[attempts] ?? SLOWEST_RECONNECT_MS;
  }

  protected override teardown(isEnd: boolean): void {
    if (isEnd) {
      this._snapshot.end();
      clearInterval(this._emitTimer);
      this._listeners.clear();
    }
    super.teardown(isEnd);
  }

  private _join(answer: unknown): boolean {
    const snapshot = parseDepthSnapshot(answer);
    const isJoined = this.isOpen && snapshot !== null && this._state.applySnapshot(snapshot);
    if (isJoined) this._emit();
    return isJoined;
  }

  private _emit(): void {
    const state = this._state;
    if (this._listeners.size === 0 || !state.isSynced()) return;
    // If the best bid isn't below the best ask, the book contains an outdated level. The next change then requests a
    // new snapshot.
    if (state.isCrossed()) {
      state.markUnsynced();
      return;
    }
    const book: FullBookSnapshot = {
      ts: worldTime(),
      mid: state.mid(),
      bids: state.getBids(),
      asks: state.getAsks(),
      synced: true,
      levelCount: state.levelCount(),
    };
    for (const listener of this._listeners) {
      try {
        listener(book);
      } catch (error) {
        // Continue, so that the other listeners get the book, too.
        console.error(error);
      }
    }
  }
}
