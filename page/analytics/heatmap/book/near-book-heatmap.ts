import { recordedNameOf } from "../../../feeds/base-coin";
import { marketDigits } from "../../../feeds/use-known-accounts";
import { marketHistoryApi } from "../../../state/server/market-history-routes";
import { steadyNow, worldTime } from "../../../state/when";
import { type BookFrame, parseServerBookFrame } from "../../recorder/book-frame";
import { acquireFrameRecorder } from "../../recorder/frame-recorder";
import { ColumnPool, gridFrames, steadyColumns } from "../draw/heat-grid";
import { HEAT_PALETTES } from "../draw/palettes";
import { type HeatmapRenderResult, renderHeatmap, TIME_AXIS_PX } from "../draw/render-heatmap";
import { Heatmap, type HeatmapFacts, wholeSeconds } from "../heatmap";
import { frameHoldMs, selectShownFrames, sinceBreak } from "../history/band-frames";
import { HistoryKeeper } from "../history/history-keeper";
import { missingSpan } from "../history/loaded-spans";
import { readPages } from "../history/read-pages";
import { HEATMAP_MAX_LOOKBACK_MS, heatmapTimeWindow } from "../view/heatmap-view";
import { type BookLook, PROFILE_PX, SILENT_MS } from "./book-look";
import { addFrame, nearBookWindow, type PriceWindow } from "./near-book-grid";

export interface NearBookFacts extends HeatmapFacts {
  /** The number of order books that this program has recorded. Those from the server don't count. */
  frameCount: number;
  recordedMinutes: number | null;
  /**
   * True while this program has recorded some order books, but not enough for the visible period. One hour is always
   * enough, because older order books are deleted.
   */
  isFilling: boolean;
  silentMs: number | null;
}

const SOURCE = "bitget";
const SPAN_MINUTES = 15;
const AUTO_RANGE_PCT = 0.8;
const MOST_PAGES = 4;
const CHUNK = 400;
/** Longer periods are loaded in parts, the newest part first, because there can be a book for each second. */
const PIECE_MS = 3_600_000;
const MOST_FRAMES = 4000;
/**
 * Shorter gaps aren't loaded, because there is always a gap between the server's last order book and the first one that
 * this program has recorded.
 */
const LEAST_GAP_MS = 15_000;

/** Shows the best 50 prices of each side of an order book over time. */
export class NearBookHeatmap extends Heatmap<NearBookFacts> {
  protected override readonly priceLimits = { minSpanRel: 0.002, maxSpanRel: 0.1 };
  protected override readonly profileWidth = PROFILE_PX;
  protected override readonly leastWidth = 60;
  protected override readonly history = this._createHistory();
  private readonly _recorder = acquireFrameRecorder(this.symbol, SOURCE);
  private readonly _columns = new ColumnPool();

  constructor(
    symbol: string,
    private _look: BookLook,
  ) {
    super(symbol, SPAN_MINUTES);
  }

  override start(): () => void {
    this._recorder.start(this.ending.signal);
    this._recorder.onFrame(() => {
      if (sinceBreak(this._recorder.getFrames()).length === 1) this.history.wantSoon();
      this.changed();
    });
    return super.start();
  }

  setLook(look: BookLook): void {
    this._look = look;
    this.redraw();
  }

  protected override paint(
    context: CanvasRenderingContext2D,
    width: number,
    height: number,
  ): HeatmapRenderResult | null {
    const timeRange = heatmapTimeWindow(this.view, this.now());
    const [heatW, heatH] = [width - PROFILE_PX, height - TIME_AXIS_PX];
    const columns = steadyColumns(timeRange, Math.max(60, Math.floor(heatW / 2)));
    const holdMs = frameHoldMs(this.view.spanMs);
    const recorded = this._recorder.getFrames();
    const frames = selectShownFrames(this.history.items, recorded, columns.time.t0, timeRange.t1, holdMs);
    const last = frames.at(-1);
    const rows = Math.max(40, Math.min(200, Math.floor(heatH / 3)));
    const prices = this._pricesOf(last, rows);
    if (!prices || !(prices.high > prices.low)) return null;
    this.priceRange = prices;

    const place = { ...columns, prices, rows };
    const fill = (frame: BookFrame, grid: Float64Array) => addFrame(grid, frame, prices);
    const cols = gridFrames(frames, place, holdMs, fill, this._columns);
    const [bids, asks] = [new Float64Array(rows), new Float64Array(rows)];
    if (last) {
      addFrame(bids, last, prices, "bid");
      addFrame(asks, last, prices, "ask");
    }
    const { palette, seiten } = this._look;
    return renderHeatmap(context, {
      width,
      height,
      grid: { ...place, cols },
      priceRange: prices,
      timeRange,
      isPast: this.isPaused || !this.view.followTime,
      palette: HEAT_PALETTES[palette],
      seiten,
      scale: { kind: "rang" },
      digits: marketDigits(this.symbol),
      candles: this.candles,
      profile: {
        width: PROFILE_PX,
        bids,
        asks,
        prices,
        mid: last?.mid ?? null,
        isOld: !this.isPaused && this._silentMs() > SILENT_MS,
      },
    });
  }

  private _pricesOf(last: BookFrame | undefined, rows: number): PriceWindow | null {
    const { autoPrice, priceLow, priceHigh } = this.view;
    if (!autoPrice) return { low: priceLow, high: priceHigh, bucketCount: rows };
    if (last) return nearBookWindow(last.mid, AUTO_RANGE_PCT, rows);
    return this.priceRange && { ...this.priceRange, bucketCount: rows };
  }

  protected override readFacts(common: HeatmapFacts): NearBookFacts {
    const frameCount = this._recorder.getFrames().length;
    const startedAt = this._recorder.getStartedAt();
    const silentMs = this._silentMs();
    return {
      ...common,
      halfRangePct: common.halfRangePct ?? AUTO_RANGE_PCT,
      frameCount,
      recordedMinutes: startedAt === null ? null : Math.floor((steadyNow() - startedAt) / 60_000),
      isFilling: frameCount > 0 && frameCount < Math.min(60, Math.round(this.view.spanMs / 60_000)) * 60,
      silentMs: frameCount > 0 && silentMs > SILENT_MS ? wholeSeconds(silentMs) : null,
    };
  }

  private _silentMs = () => worldTime() - (this._recorder.getFrames().at(-1)?.ts ?? 0);

  private _createHistory() {
    return new HistoryKeeper<BookFrame>({
      failure: "[liqmap] Server-Historie (orderbook) nicht erreichbar — naechster Zoom/Pan versucht es erneut",
      missing: (loaded) => {
        const now = worldTime();
        const { t0, t1 } = heatmapTimeWindow(this.view, this.now());
        const first = sinceBreak(this._recorder.getFrames())[0]?.ts;
        const known = first === undefined ? loaded : [...loaded, { from: first, to: now }];
        const from = Math.max(t0, now - HEATMAP_MAX_LOOKBACK_MS);
        const missing = missingSpan(known, { from, to: t1 }, LEAST_GAP_MS);
        return missing && { from: Math.max(missing.from, missing.to - PIECE_MS), to: missing.to };
      },
      load: (range, signal) =>
        readPages(range, {
          list: "frames",
          ask: (from, to) => marketHistoryApi.orderbook(recordedNameOf(this.symbol), SOURCE, from, to, signal),
          parse: parseServerBookFrame,
          mostPages: MOST_PAGES,
          chunkSize: CHUNK,
          isAborted: () => signal.aborted,
        }),
      keptPeriod: () => this.keptPeriod(),
      mostItems: MOST_FRAMES,
      onChange: () => this.changed(),
    });
  }
}
