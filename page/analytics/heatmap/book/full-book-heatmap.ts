import { bookBucketSize, bucketBook } from "../../../feeds/books/book-buckets";
import { subscribeFullBook } from "../../../feeds/books/full-book";
import type { FullBookSnapshot } from "../../../feeds/books/full-book-stream";
import { historySymbolCandidates } from "../../../feeds/catalogue";
import { marketDigits } from "../../../feeds/use-known-accounts";
import { detectBookZones } from "../../../feeds/zones/liquidity-zones";
import type { LiquidityZone } from "../../../feeds/zones/zone";
import { type Poll, startPoll } from "../../../state/poll";
import { marketHistoryApi } from "../../../state/server/market-history-routes";
import { worldTime } from "../../../state/when";
import { ColumnPool, steadyColumns } from "../draw/heat-grid";
import { cachedRankScale, type RankScaleSlot, rankScaleKey } from "../draw/heat-scales";
import { HEAT_PALETTES } from "../draw/palettes";
import { type HeatmapRenderResult, renderHeatmap } from "../draw/render-heatmap";
import type { HeatProfile } from "../draw/side-profile";
import { Heatmap, type HeatmapFacts, wholeSeconds } from "../heatmap";
import {
  BAND_FRAME_WINDOW_PCT,
  type BandFrame,
  type BandHistoryRange,
  extendFrameWithOuterLevels,
  flatLevels,
  frameHoldMs,
  heatmapHistoryRange,
  RESOLUTION_MS,
  selectShownFrames,
  sinceBreak,
} from "../history/band-frames";
import { HistoryKeeper } from "../history/history-keeper";
import { knownUpTo, loadHeatmapHistory } from "../history/load-band-history";
import { heatmapTimeWindow } from "../view/heatmap-view";
import type { PriceRange } from "../view/price-range";
import { type BookLook, PROFILE_PX, SILENT_MS } from "./book-look";
import { addLevels, addOrders, type BandRows, bandRows, gridHeatmapFrames, rangeOfRows } from "./full-book-grid";
import { bookZoneAt, topZoneLabels } from "./zone-labels";

export interface FullBookFacts extends HeatmapFacts {
  hasData: boolean;
  levelCount: number | null;
  /** Minutes since the oldest loaded order book. */
  dataMinutes: number;
  /** True while the book is still incomplete far from the price. */
  isLearning: boolean;
  /** The age of the order book in ms, rounded down to whole seconds. Null while the book counts as current. */
  silentMs: number | null;
}

export interface FullBookLook extends BookLook {
  /** A price row with orders for this many dollars is fully bright. 0: brightness depends on the other rows. */
  vollAbUsd: number;
  sideWords: Readonly<Record<"bid" | "ask", string>>;
}

const SPAN_MINUTES = 60;
const AUTO_RANGE_PCT = 3;
/** 90 minutes of live order books, one per second. */
const MOST_LIVE_FRAMES = 5400;
const OUTER_LEVELS_MS = 60_000;
const OUTER_LEVELS_BACK_MS = 240_000;
const LEARNING_MS = 600_000;
const RETRY_MS = 15_000;

/** Shows all orders of an exchange's order book over time. */
export class FullBookHeatmap extends Heatmap<FullBookFacts> {
  protected override readonly priceLimits = { minSpanRel: 0.004, maxSpanRel: 0.2 };
  protected override readonly profileWidth = PROFILE_PX;
  protected override readonly history = this._createHistory();
  private readonly _startedAt = worldTime();
  private _live: BandFrame[] = [];
  private _book: FullBookSnapshot | null = null;
  private _zones: { book: FullBookSnapshot; list: readonly LiquidityZone[] } | null = null;
  /**
   * The price step of all order books in the heatmap. It is calculated from the price until the server's step is known.
   */
  private _bucket: number | null = null;
  /**
   * A recent order book from the server. It contains orders far from the market price, which the live book receives
   * only slowly.
   */
  private _outer: BandFrame | null = null;
  private _outerPoll: Poll | undefined;
  private readonly _columns = new ColumnPool();
  private readonly _rankScale: RankScaleSlot = { key: "", at: 0, fn: null };

  constructor(
    symbol: string,
    private _look: FullBookLook,
  ) {
    super(symbol, SPAN_MINUTES);
  }

  override start(): () => void {
    const end = super.start();
    subscribeFullBook(this.symbol, (book) => this._take(book), this.ending.signal);
    this._outerPoll = startPoll({
      everyMs: OUTER_LEVELS_MS,
      ask: () => {
        const now = worldTime();
        return this._loadBands({ from: now - OUTER_LEVELS_BACK_MS, to: now, resolution: "1m" }, this.ending.signal, 1);
      },
      take: ({ frames }) => {
        this._outer = frames.at(-1) ?? this._outer;
      },
    });
    return () => {
      end();
      this._outerPoll?.end();
    };
  }

  setLook(look: FullBookLook): void {
    this._look = look;
    this.redraw();
  }

  /** Returns the zone of large orders at this price, if there is one now. */
  zoneAt(price: number): LiquidityZone | undefined {
    return this._book && !this._isSilent() ? bookZoneAt(this._zonesOf(this._book), price) : undefined;
  }

  private _take(book: FullBookSnapshot): void {
    this._book = book;
    if (book.mid && book.mid > 0) {
      this._bucket ??= bookBucketSize(book.mid);
      const { b, a } = bucketBook(book.bids, book.asks, this._bucket, book.mid, BAND_FRAME_WINDOW_PCT);
      const frame = extendFrameWithOuterLevels({ b: flatLevels(b), a: flatLevels(a) }, this._outer, book.ts);
      this._live.push({ ts: book.ts, mid: book.mid, ...frame });
      if (this._live.length > MOST_LIVE_FRAMES) this._live.shift();
      if (sinceBreak(this._live).length === 1) this.history.wantSoon();
    }
    this.changed();
  }

  protected override paint(
    context: CanvasRenderingContext2D,
    width: number,
    height: number,
  ): HeatmapRenderResult | null {
    const now = this.now();
    const timeRange = heatmapTimeWindow(this.view, now);
    const heatW = width - PROFILE_PX;
    const columns = steadyColumns(timeRange, Math.max(60, Math.floor(heatW / 2)));
    const holdMs = frameHoldMs(this.view.spanMs);
    const frames = selectShownFrames(this.history.items, this._live, columns.time.t0, timeRange.t1, holdMs);
    const last = frames.at(-1);

    const book = this.isPaused || this._isSilent() ? null : this._book;
    const centre = (this.view.followTime && book?.mid) || last?.mid;
    this._choosePriceRange(centre);
    const { priceRange } = this;
    if (!priceRange || !(priceRange.high > priceRange.low)) return null;

    const rows = bandRows(priceRange, this._bucket ?? bookBucketSize((priceRange.low + priceRange.high) / 2));
    const place = { ...columns, prices: rangeOfRows(rows), rows: rows.effRows };
    const cols = gridHeatmapFrames(frames, place, rows, holdMs, this._columns);
    const { palette, seiten, vollAbUsd } = this._look;
    // A row that covers more prices contains orders for more dollars, so the scale also depends on the price step.
    const key = `${rankScaleKey(this.symbol, priceRange.low, priceRange.high, this.view.spanMs, seiten)}|${rows.bucketSize}`;
    return renderHeatmap(context, {
      width,
      height,
      grid: { ...place, cols },
      priceRange,
      timeRange,
      isPast: this.isPaused || !this.view.followTime,
      palette: HEAT_PALETTES[palette],
      seiten,
      scale:
        vollAbUsd > 0
          ? { kind: "groesse", vollAbUsd }
          : { kind: "rang", rangFn: cachedRankScale(this._rankScale, key, cols, worldTime()) },
      digits: marketDigits(this.symbol),
      candles: this.candles,
      profile: this._profile(rows, priceRange, book, last),
    });
  }

  private _choosePriceRange(centre: number | undefined): void {
    const { autoPrice, priceLow, priceHigh } = this.view;
    if (!autoPrice) this.priceRange = { low: priceLow, high: priceHigh };
    else if (centre) {
      const reach = (centre * AUTO_RANGE_PCT) / 100;
      this.priceRange = { low: centre - reach, high: centre + reach };
    }
  }

  private _profile(
    rows: BandRows,
    priceRange: PriceRange,
    book: FullBookSnapshot | null,
    last: BandFrame | undefined,
  ): HeatProfile {
    const [bids, asks] = [new Float64Array(rows.effRows), new Float64Array(rows.effRows)];
    const common = { width: PROFILE_PX, bids, asks, prices: rangeOfRows(rows) };
    if (book) {
      addOrders(bids, book.bids, rows);
      addOrders(asks, book.asks, rows);
      const zonenLabels = topZoneLabels(this._zonesOf(book), priceRange, this._look.sideWords);
      return { ...common, mid: book.mid, zonenLabels };
    }
    if (last) {
      addLevels(bids, last.b, rows);
      addLevels(asks, last.a, rows);
    }
    return { ...common, mid: last?.mid ?? null, isOld: !this.isPaused && this._isSilent() };
  }

  protected override readFacts(common: HeatmapFacts): FullBookFacts {
    const oldest = Math.min(this.history.items[0]?.ts ?? Number.POSITIVE_INFINITY, this._live[0]?.ts ?? worldTime());
    return {
      ...common,
      halfRangePct: common.halfRangePct ?? AUTO_RANGE_PCT,
      hasData: this.history.items.length + this._live.length > 0,
      levelCount: this._book?.levelCount ?? null,
      dataMinutes: Math.floor((worldTime() - oldest) / 60_000),
      isLearning: this._book !== null && worldTime() - this._startedAt < LEARNING_MS,
      silentMs: this._silentMs() > SILENT_MS ? wholeSeconds(this._silentMs()) : null,
    };
  }

  /** Returns the zones of large orders. Calculates them only once for each book. */
  private _zonesOf(book: FullBookSnapshot): readonly LiquidityZone[] {
    if (this._zones?.book !== book)
      this._zones = { book, list: detectBookZones([book], bookBucketSize(book.mid ?? 0), book.mid) };
    return this._zones.list;
  }

  private _isSilent = () => this._book === null || this._silentMs() > SILENT_MS;

  /** Returns the age of the last order book, or the time since the start if none has arrived yet. */
  private _silentMs = () => worldTime() - (this._book?.ts ?? this._startedAt);

  private _createHistory() {
    return new HistoryKeeper<BandFrame, BandHistoryRange>({
      failure: "[liqmap] Server-Historie (bands) nicht erreichbar — Retry in",
      retryMs: RETRY_MS,
      missing: (loaded) => {
        const now = worldTime();
        const from = sinceBreak(this._live)[0]?.ts;
        const known = from === undefined ? loaded : [...loaded, { from, to: now, stepMs: 0 }];
        return heatmapHistoryRange(this.view, this.now(), known);
      },
      load: async (range, signal) => {
        const { outcome, frames } = await this._loadBands(range, signal);
        if (outcome === "aborted") return null;
        const hasFailed = outcome === "error";
        return { items: frames, readTo: hasFailed ? range.from : knownUpTo(range, frames), hasFailed };
      },
      keptPeriod: () => this.keptPeriod(),
      stepMs: ({ resolution }) => RESOLUTION_MS[resolution],
      onChange: () => {
        this._rankScale.fn = null;
        this.changed();
      },
    });
  }

  private async _loadBands(range: BandHistoryRange, signal: AbortSignal, maxPages?: number) {
    const result = await loadHeatmapHistory(range, {
      symbols: historySymbolCandidates(this.symbol),
      fetchBands: (symbol, resolution, from, to) =>
        marketHistoryApi.orderbookBands(symbol, resolution, from, to, signal),
      isAborted: () => signal.aborted,
      ...(maxPages ? { maxPages } : {}),
    });
    const { bucketSize } = result;
    if (bucketSize && bucketSize !== this._bucket) {
      this._bucket = bucketSize;
      // The price step has changed. Live order books with the old step would look striped beside the server's, so
      // delete them.
      this._live = [];
    }
    return result;
  }
}
