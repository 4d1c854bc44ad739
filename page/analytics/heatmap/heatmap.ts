import { shallow } from "zustand/shallow";
import { fetchCandles } from "../../feeds/rest/candles";
import { type Poll, startPoll } from "../../state/poll";
import { worldTime } from "../../state/when";
import { SharpCanvas } from "../canvas/sharp-canvas";
import { cellAt, priceOfRow, rowOf } from "./draw/heat-grid";
import type { HeatCandle } from "./draw/prices";
import { type HeatmapRenderResult, TIME_AXIS_PX } from "./draw/render-heatmap";
import type { HistoryKeeper, HistoryStatus } from "./history/history-keeper";
import type { Span } from "./history/loaded-spans";
import { attachHeatmapViewControls, type HeatmapGeometry, type ViewChange } from "./view/gestures";
import {
  clampHeatmapSpan,
  createHeatmapView,
  HEATMAP_ZOOM_STEP,
  type HeatmapView,
  type HeatmapViewPrefs,
  heatmapTimeWindow,
  heatmapViewPrefs,
  resetHeatmapView,
} from "./view/heatmap-view";
import { type PriceRange, type PriceSpanLimits, zoomHeatmapPrice } from "./view/price-range";
import { heatmapCandleTimeframe } from "./view/span-presets";

/** The part of a heatmap's state that the panel shows in the buttons and texts around the heatmap. */
export interface HeatmapFacts extends HeatmapViewPrefs {
  isPaused: boolean;
  status: HistoryStatus;
  /** Half the price range, in percent of the middle price. Null while the range follows the data. */
  halfRangePct: number | null;
}

/** The cell under the pointer. */
export interface Reading {
  price: number;
  usd: number;
}

const CANDLES_MS = 60_000;
const MOST_CANDLES = 1000;
const PRICE_CHANGES: readonly ViewChange[] = ["zoomPrice", "panPrice", "scalePrice"];

/**
 * Combines the data, the view (period and price range) and the canvas of a heatmap. Data and view change far more often
 * than a panel may render, so the panel is only notified when the `HeatmapFacts` change.
 */
export abstract class Heatmap<F extends HeatmapFacts = HeatmapFacts> {
  protected view: HeatmapView;
  protected candles: readonly HeatCandle[] = [];
  /** The price range that was drawn last. */
  protected priceRange: PriceRange | null = null;
  protected geometry: HeatmapRenderResult | null = null;
  protected abstract readonly history: Pick<
    HistoryKeeper<{ ts: number }>,
    "status" | "wantSoon" | "keepUp" | "load" | "end"
  >;
  protected readonly priceLimits?: PriceSpanLimits;
  /** The width of the profile to the right of the heatmap, in px. 0 if there is no profile. */
  protected readonly profileWidth: number = 0;
  protected readonly leastHeight: number = 60;
  protected readonly leastWidth: number = 100;
  /** The heatmap is repainted at this interval, because time passes even if no data arrive. */
  protected readonly redrawMs: number = 1500;
  protected readonly ending = new AbortController();

  private _pausedAt: number | null = null;
  private _attempt: HeatmapGeometry | null = null;
  private readonly _canvas = new SharpCanvas((...place) => this._draw(...place));
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _candlePoll: Poll | undefined;
  private _facts: F | null = null;
  private readonly _listeners = new Set<() => void>();

  constructor(
    readonly symbol: string,
    spanMinutes: number,
  ) {
    this.view = createHeatmapView(spanMinutes * 60_000);
  }

  /** Paints the whole heatmap. Returns null if there is nothing to show yet. */
  protected abstract paint(
    context: CanvasRenderingContext2D,
    width: number,
    height: number,
  ): HeatmapRenderResult | null;
  protected abstract readFacts(common: HeatmapFacts): F;

  /** Starts to load data. Returns a function that ends the heatmap for good. */
  start(): () => void {
    void this.history.load();
    this._candlePoll = startPoll({
      everyMs: CANDLES_MS,
      ask: () => this._fetchCandles(),
      take: (candles) => {
        this.history.keepUp();
        if (candles.length === 0) return;
        this.candles = candles;
        this.redraw();
      },
    });
    return () => {
      this.ending.abort();
      this.history.end();
      this._candlePoll?.end();
      clearTimeout(this._timer);
    };
  }

  /** Paints on this canvas and handles its gestures. Returns a function that ends both. */
  attach(canvas: HTMLCanvasElement): () => void {
    const leave = this._canvas.attach(canvas);
    const detach = attachHeatmapViewControls(canvas, {
      getGeometry: () => this.geometry ?? this._attempt,
      getView: () => this.view,
      setView: (view, change) => this.setView(view, change),
      getAutoPriceRange: () => this.priceRange,
      now: () => this.now(),
      ...(this.priceLimits ? { priceLimits: this.priceLimits } : {}),
    });
    return () => {
      leave();
      detach();
    };
  }

  setInSight(isInSight: boolean): void {
    this._canvas.setInSight(isInSight);
  }

  setView(view: HeatmapView, change?: ViewChange): void {
    if (view === this.view) return;
    const { tf } = this._candleTimeframe();
    this.view = view;
    this.changed();
    if (change && PRICE_CHANGES.includes(change)) return;
    this.history.wantSoon();
    if (this._candleTimeframe().tf !== tf) this._candlePoll?.askNow();
  }

  applyPreset(minutes: number): void {
    if (minutes > 0) this.setView({ ...this.view, spanMs: clampHeatmapSpan(minutes * 60_000), followTime: true });
  }

  reset(): void {
    this.setView(resetHeatmapView(this.view), "reset");
  }

  /** Zooms the price range around its middle. */
  zoomPrice(direction: "wider" | "narrower"): void {
    const factor = direction === "wider" ? HEATMAP_ZOOM_STEP : 1 / HEATMAP_ZOOM_STEP;
    this.setView(zoomHeatmapPrice(this.view, this.priceRange, 0.5, factor, this.priceLimits), "zoomPrice");
  }

  /** Pauses or resumes the heatmap. Data that arrive during a pause are kept. */
  togglePause(): void {
    this._pausedAt = this._pausedAt === null ? worldTime() : null;
    this.changed();
  }

  /** Returns the price and the value in dollars of the cell at a point of the canvas. Null if the cell is empty. */
  readingAt(x: number, y: number): Reading | null {
    if (!this.geometry) return null;
    const { heatW, heatH, timeRange, priceRange, grid } = this.geometry;
    if (x < 0 || y < 0 || x >= heatW || y >= heatH) return null;
    const price = priceRange.high - (y / heatH) * (priceRange.high - priceRange.low);
    const usd = cellAt(grid, timeRange.t0 + (x / heatW) * (timeRange.t1 - timeRange.t0), price);
    return usd > 0 ? { price: priceOfRow(rowOf(price, grid.prices, grid.rows), grid.prices, grid.rows), usd } : null;
  }

  subscribe = (listener: () => void): (() => void) => {
    this._listeners.add(listener);
    return () => void this._listeners.delete(listener);
  };

  getFacts = (): F => {
    this._facts ??= this._readFacts();
    return this._facts;
  };

  protected get isPaused(): boolean {
    return this._pausedAt !== null;
  }

  protected now(): number {
    return this._pausedAt ?? worldTime();
  }

  /** Returns the period whose data are kept: the visible period, and the same length of time before and after it. */
  protected keptPeriod(): Span {
    const { t0, t1 } = heatmapTimeWindow(this.view, this.now());
    return { from: t0 - this.view.spanMs, to: t1 + this.view.spanMs };
  }

  /** Call when data or view have changed. Repaints, and notifies the panel if the `HeatmapFacts` are different now. */
  protected changed(): void {
    this.redraw();
    const facts = this._readFacts();
    if (this._facts && shallow(facts, this._facts)) return;
    this._facts = facts;
    for (const listener of this._listeners) listener();
  }

  /** Repaints in the next frame, or as soon as the canvas is in sight. */
  protected redraw(): void {
    if (!this.ending.signal.aborted) this._canvas.redraw();
  }

  private _draw(context: CanvasRenderingContext2D, width: number, height: number): void {
    clearTimeout(this._timer);
    if (this.ending.signal.aborted) return;
    this._timer = setTimeout(() => this.changed(), this.redrawMs);
    this.geometry = null;
    if (width < this.leastWidth || height < this.leastHeight) return;
    this._attempt = { width, height, heatW: width - this.profileWidth, heatH: height - TIME_AXIS_PX };
    this.geometry = this.paint(context, width, height);
  }

  private _readFacts(): F {
    const { priceLow, priceHigh, autoPrice } = this.view;
    return this.readFacts({
      ...heatmapViewPrefs(this.view),
      isPaused: this.isPaused,
      status: this.history.status,
      halfRangePct: autoPrice ? null : Math.round(((priceHigh - priceLow) / (priceHigh + priceLow)) * 10_000) / 100,
    });
  }

  private _candleTimeframe = () => heatmapCandleTimeframe(Math.max(1, Math.round(this.view.spanMs / 60_000)));

  private async _fetchCandles(): Promise<HeatCandle[]> {
    const { tf, minutes } = this._candleTimeframe();
    const count = Math.min(MOST_CANDLES, Math.ceil(this.view.spanMs / 60_000 / minutes) + 5);
    const candles = await fetchCandles(this.symbol, tf, count, this.ending.signal);
    // Drop these candles if the view needs another timeframe by now, because `setView` has already requested new ones.
    if (this._candleTimeframe().tf !== tf) return [];
    return candles.map(({ time, open, high, low, close }) => ({ t: time * 1000, o: open, h: high, l: low, c: close }));
  }
}

/** Rounds ms down to a whole second, so that a panel that shows the duration is updated only once per second. */
export const wholeSeconds = (ms: number): number => Math.floor(ms / 1000) * 1000;
