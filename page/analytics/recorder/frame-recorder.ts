import type { BookSnapshot } from "../../feeds/streams/books";
import { type FeedExchange, subscribeOrderBook } from "../../feeds/streams/subscribe";
import { steadyNow, worldTime } from "../../state/when";
import { type BookFrame, frameOf } from "./book-frame";

/** An hour of recorded order books, one per second. */
export const FRAME_RING_SIZE = 3600;
const FRAME_CAPTURE_MS = 1000;

type FrameListener = (frame: BookFrame) => void;

export interface FrameRecorderHandle {
  readonly symbol: string;
  readonly source: FeedExchange;
  /** Starts the recording if no other handle has started it yet. The signal stops this handle. */
  start(signal?: AbortSignal): void;
  /** Stops this handle. When the last handle of a market stops, the recording is deleted. */
  stop(): void;
  /** Returns the recorded order books, oldest first. Returns the same array until another order book is recorded. */
  getFrames(): readonly BookFrame[];
  getLatestBook(): BookSnapshot | null;
  /** When the recording started, in ms by `steadyNow`. Null before the start. */
  getStartedAt(): number | null;
  onFrame(listener: FrameListener): () => void;
}

const recorders = new Map<string, OrderBookFrameRecorder>();

/**
 * Returns a handle that records the order book of a market. All panels with the same market share one recorder, so they
 * also share its recording and its connection.
 */
export function acquireFrameRecorder(symbol: string, source: FeedExchange = "bitget"): FrameRecorderHandle {
  const key = `${source}:${symbol}`;
  const recorder = recorders.get(key) ?? new OrderBookFrameRecorder(symbol, source);
  recorders.set(key, recorder);
  recorder.refs++;
  const removers = new Set<() => void>();
  let isStopped = false;

  const stop = () => {
    if (isStopped) return;
    isStopped = true;
    for (const remove of removers) remove();
    if (--recorder.refs > 0) return;
    recorder.dispose();
    recorders.delete(key);
  };
  return {
    symbol,
    source,
    start(signal) {
      if (isStopped || signal?.aborted) return;
      recorder.ensureStarted();
      signal?.addEventListener("abort", stop, { once: true });
    },
    stop,
    getFrames: () => recorder.getFrames(),
    getLatestBook: () => recorder.getLatestBook(),
    getStartedAt: () => recorder.getStartedAt(),
    onFrame(listener) {
      if (isStopped) return () => {};
      const removeListener = recorder.addListener(listener);
      const remove = () => {
        removeListener();
        removers.delete(remove);
      };
      removers.add(remove);
      return remove;
    },
  };
}

/** Records the best levels of one market's order book every second, and keeps the records of the last hour. */
class OrderBookFrameRecorder {
  refs = 0;
  private readonly _ring: BookFrame[] = [];
  /** The index in `_ring` at which the next order book is stored. */
  private _head = 0;
  private _ordered: readonly BookFrame[] | null = null;
  private _latestBook: BookSnapshot | null = null;
  private _startedAt: number | null = null;
  private _timer: ReturnType<typeof setInterval> | undefined;
  private readonly _ending = new AbortController();
  private readonly _listeners = new Set<FrameListener>();

  constructor(
    private readonly _symbol: string,
    private readonly _source: FeedExchange,
  ) {}

  ensureStarted(): void {
    if (this._startedAt !== null) return;
    this._startedAt = steadyNow();
    const take = (book: BookSnapshot | null) => {
      this._latestBook = book;
    };
    // When the feed falls silent, the last book must not be recorded any longer, because its orders may be gone.
    const forget = () => take(null);
    void subscribeOrderBook(this._symbol, "50", take, this._ending.signal, this._source, "spot", forget);
    this._timer = setInterval(() => this.captureFrame(), FRAME_CAPTURE_MS);
  }

  dispose(): void {
    clearInterval(this._timer);
    this._ending.abort();
    this._latestBook = null;
    this._listeners.clear();
  }

  getFrames(): readonly BookFrame[] {
    this._ordered ??= [...this._ring.slice(this._head), ...this._ring.slice(0, this._head)];
    return this._ordered;
  }

  getLatestBook = (): BookSnapshot | null => this._latestBook;
  getStartedAt = (): number | null => this._startedAt;

  addListener(listener: FrameListener): () => void {
    // Wrap the listener in a new function, so that the same listener can be added twice.
    const own: FrameListener = (frame) => listener(frame);
    this._listeners.add(own);
    return () => this._listeners.delete(own);
  }

  captureFrame(): void {
    const frame = this._latestBook && frameOf(this._latestBook, worldTime());
    if (!frame) return;
    this._ring[this._head] = frame;
    this._head = (this._head + 1) % FRAME_RING_SIZE;
    this._ordered = null;
    for (const listener of this._listeners) {
      try {
        listener(frame);
      } catch (error) {
        // An error in one listener must not stop the recording.
        console.error(error);
      }
    }
  }
}
