import { mergeFrames } from "./band-frames";
import { cutSpans, type LoadedSpan, type Span, withSpan } from "./loaded-spans";

export type HistoryStatus = "loading" | "server" | "error" | "none";

export interface HistorySource<T extends { ts: number }, R extends Span> {
  /** Returns the next period that the view needs and that is neither loaded nor recorded by this program. */
  missing(loaded: readonly LoadedSpan[]): R | null;
  /** Resolves to null if the load was aborted. */
  load(range: R, signal: AbortSignal): Promise<{ items: T[]; readTo: number; hasFailed: boolean } | null>;
  /** Returns the period whose items are kept: the visible period and some time around it. */
  keptPeriod(): Span;
  stepMs?(range: R): number;
  mostItems?: number;
  keyOf?(item: T): number | string;
  onChange(): void;
  /** Written to the console if a load fails while the heatmap has no data from the server at all. */
  failure: string;
  /** The pause before a failed load is retried. Default: no retry before the next change of the view. */
  retryMs?: number;
}

/**
 * The pause between a change of the view and the load. A turn of the wheel changes the view several times, but should
 * cause only one load.
 */
const SETTLE_MS = 300;
/** If there are this many items, nothing more is loaded, because a long period could otherwise fill the memory. */
const MOST_ITEMS = 20_000;

/** Loads what the server has recorded for a heatmap. Only one load runs at a time, and only for missing periods. */
export class HistoryKeeper<T extends { ts: number }, R extends Span = Span> {
  items: readonly T[] = [];
  status: HistoryStatus = "loading";
  private _loaded: LoadedSpan[] = [];
  private _isLoading = false;
  private _isWanted = false;
  private _hasFailed = false;
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private readonly _ending = new AbortController();

  constructor(private readonly _source: HistorySource<T, R>) {}

  /** Loads missing data after a short pause. Call after a change of the view. Each call restarts the pause. */
  wantSoon(): void {
    this._wantIn(SETTLE_MS);
  }

  /**
   * Loads the data that the visible period lacks. Call regularly, because this period moves on, and because old live
   * data are deleted and must then be loaded from the server. Does nothing if the last load failed (see `retryMs`).
   */
  keepUp(): void {
    if (!this._hasFailed) void this.load();
  }

  async load(): Promise<void> {
    const { _source: source, _ending: ending } = this;
    if (this._isLoading || ending.signal.aborted) {
      this._isWanted = true;
      return;
    }
    this._keep(this.items);
    const { mostItems = MOST_ITEMS } = source;
    const range = this.items.length < mostItems ? source.missing(this._loaded) : null;
    if (!range) {
      if (this.status === "loading") this._show("none");
      return;
    }
    this._isLoading = true;
    this._isWanted = false;
    this._show(this.items.length > 0 ? "server" : "loading");
    const read = await source.load(range, ending.signal);
    this._isLoading = false;
    if (!read || ending.signal.aborted) return;

    const { items, readTo, hasFailed } = read;
    this._hasFailed = hasFailed;
    if (readTo > range.from)
      this._loaded = withSpan(this._loaded, { from: range.from, to: readTo, stepMs: source.stepMs?.(range) ?? 0 });
    this._keep(mergeFrames(this.items, items, source.keyOf));
    const isEmpty = this.items.length === 0;
    if (hasFailed && isEmpty) console.warn(...[source.failure, source.retryMs, source.retryMs && "ms"].filter(Boolean));
    this._show(isEmpty ? (hasFailed ? "error" : "none") : "server");
    const hasMore = !hasFailed && source.missing(this._loaded) !== null;
    if (this._isWanted || hasMore) this.wantSoon();
    else if (hasFailed && source.retryMs) this._wantIn(source.retryMs);
  }

  end(): void {
    clearTimeout(this._timer);
    this._ending.abort();
  }

  private _wantIn(ms: number): void {
    clearTimeout(this._timer);
    if (!this._ending.signal.aborted) this._timer = setTimeout(() => void this.load(), ms);
  }

  private _keep(items: readonly T[]): void {
    const worth = this._source.keptPeriod();
    this._loaded = cutSpans(this._loaded, worth);
    this.items = items.filter(({ ts }) => ts >= worth.from && ts <= worth.to);
  }

  private _show(status: HistoryStatus): void {
    this.status = status;
    this._source.onChange();
  }
}
