import { steadyNow } from "../../state/steady-clock";
import { binanceDepthSymbolOf } from "../catalogue";
import { BINANCE_DEPTH_URL, BINANCE_STREAM_BASE } from "../endpoints";
import { fetchWithTimeout } from "../rest/fetch-with-timeout";
import { SocketStream } from "../streams/socket-stream";
import { parseDepthDiff, parseDepthSnapshot } from "./depth-records";
import { OrderBookState } from "./order-book-state";

const FULL_BOOK_EMIT_MS = 1000;
const FULL_BOOK_SNAPSHOT_SPACING_MS = 5000;
const FULL_BOOK_RECONNECT_DELAYS_MS = [1000, 2000, 5000, 10_000] as const;
const SLOWEST_RECONNECT_MS = 15_000;
const FULL_BOOK_WATCHDOG_MS = 5000;
const SNAPSHOT_TIMEOUT_MS = 10_000;
const SNAPSHOT_LEVELS = 5000;

export interface FullBookSnapshot {
  /** ms */
  ts: number;
  /** Null for an empty book. */
  mid: number | null;
  /** Price to quantity: the book itself, to be read during the call. It goes on changing afterwards. */
  bids: ReadonlyMap<number, number>;
  asks: ReadonlyMap<number, number>;
  synced: true;
  levelCount: number;
}

type Listener = (book: FullBookSnapshot) => void;

/** Keeps the whole book of one symbol: diffs wait for a snapshot, and a missing one asks for the next. No end to tries. */
export class BinanceFullBookStream extends SocketStream<FullBookSnapshot> {
  protected override readonly watchdogMs = FULL_BOOK_WATCHDOG_MS;
  private readonly _snapshotUrl: string;
  private readonly _state = new OrderBookState();
  private readonly _listeners = new Set<Listener>();
  private readonly _ending = new AbortController();
  private _emitTimer: ReturnType<typeof setInterval> | undefined;
  private _snapshotTimer: ReturnType<typeof setTimeout> | undefined;
  private _lastSnapshotAt = Number.NEGATIVE_INFINITY;
  private _isFetching = false;

  constructor(symbol: string) {
    const id = binanceDepthSymbolOf(symbol);
    super(symbol, id ? { address: `${BINANCE_STREAM_BASE}/${id}@depth@100ms` } : null);
    this._snapshotUrl = `${BINANCE_DEPTH_URL}?symbol=${id?.toUpperCase()}&limit=${SNAPSHOT_LEVELS}`;
  }

  addListener(listener: Listener): () => void {
    // Its own function, so that one listener can be added twice.
    const own: Listener = (book) => listener(book);
    this._listeners.add(own);
    return () => this._listeners.delete(own);
  }

  override connect(): void {
    if (!this.closedByUser) this._emitTimer ??= setInterval(() => this._emit(), FULL_BOOK_EMIT_MS);
    super.connect();
  }

  protected override opened(): void {
    super.opened();
    this.heard();
    this._state.markUnsynced();
    this._scheduleSnapshot();
  }

  /** Listeners would take the last state for the present one. */
  protected override closed(): void {
    this._state.markUnsynced();
  }

  protected override handleMessage(message: unknown): void {
    this.heard();
    const diff = parseDepthDiff(message);
    if (diff && this._state.handleDiff(diff) === "gap") this._scheduleSnapshot();
  }

  protected override watchdog(): void {
    if (!this.hasFallenSilent()) return;
    this.heard();
    this.renewLine();
  }

  protected override reconnectDelay(attempts: number): number {
    return FULL_BOOK_RECONNECT_DELAYS_MS[attempts] ?? SLOWEST_RECONNECT_MS;
  }

  protected override teardown(isEnd: boolean): void {
    if (isEnd) {
      this._ending.abort();
      clearInterval(this._emitTimer);
      clearTimeout(this._snapshotTimer);
      this._listeners.clear();
    }
    super.teardown(isEnd);
  }

  /** The exchange counts snapshots dearly, so there is only one at a time and some time between two. */
  private _scheduleSnapshot(): void {
    if (this.closedByUser || this._isFetching || this._snapshotTimer !== undefined) return;
    const wait = Math.max(0, this._lastSnapshotAt + FULL_BOOK_SNAPSHOT_SPACING_MS - steadyNow());
    this._snapshotTimer = setTimeout(() => void this._fetchSnapshot(), wait);
  }

  private async _fetchSnapshot(): Promise<void> {
    this._snapshotTimer = undefined;
    this._isFetching = true;
    this._lastSnapshotAt = steadyNow();
    const answer = await fetchWithTimeout(this._snapshotUrl, SNAPSHOT_TIMEOUT_MS, this._ending.signal, (response) =>
      response.ok ? response.json() : null,
    ).catch(() => null);
    this._isFetching = false;
    if (this.closedByUser) return;
    const snapshot = parseDepthSnapshot(answer);
    if (snapshot && this._state.applySnapshot(snapshot)) this._emit();
    else this._scheduleSnapshot();
  }

  private _emit(): void {
    const state = this._state;
    if (this._listeners.size === 0 || !state.isSynced()) return;
    // The price has come to a wall that was taken away while nobody listened.
    if (state.isCrossed()) {
      state.markUnsynced();
      this._scheduleSnapshot();
      return;
    }
    const book: FullBookSnapshot = {
      ts: Date.now(),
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
        // The others still want theirs.
        console.error(error);
      }
    }
  }
}
