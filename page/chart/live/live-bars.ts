import type { RefObject } from "react";
import { firstChangedBar, MAX_CHART_BARS } from "../../feeds/chart-data/candle-merge";
import { BeatView } from "../../state/beat";
import { HISTORY_MIN_COUNT } from "../../state/prices/bar-history";
import type { Candle } from "../../state/types";
import { steadyNow } from "../../state/when";
import type { StreamStatus } from "../contract";
import { quietly } from "../kit";
import { stepsToFollow } from "../price-chart/chart-view";
import type { PriceChart } from "../price-chart/price-chart";

const USER_PAUSE_MS = 8000;
/** How often to draw price changes of less than a pixel. Larger changes move the bar, so they are drawn more often. */
const FIGURE_EVERY_MS = 300;
const NO_DUE_STEPS = { steps: 0, end: Number.NaN };

/** What `LiveBars` needs from its chart panel. The functions return the current values on every call. */
export interface LivePanel {
  bars(): Candle[];
  chart(): PriceChart | null;
  /** The number of empty bars that the user keeps to the right of the newest bar. */
  marginBars(): number;
  autoScroll(): boolean;
  /** When the user last pressed on the chart or turned the wheel, by `steadyNow`. */
  lastInputMs(): number;
  /** The start of the oldest bar with live prices (means of bid and ask), in seconds. Infinity if there is none. */
  meansSinceRef: RefObject<number>;
  setStatus(status: StreamStatus): void;
  /** Called after bars were added or replaced. */
  barsChanged(): void;
  /** Called after the newest bar was drawn again. */
  priceChanged(): void;
}

/** Writes live prices to the panel's bars immediately, and draws them on the chart a few times a second. */
export class LiveBars {
  /**
   * When the last price arrived, by `steadyNow`. If none has arrived since `start` was called: the time of that call.
   */
  lastPriceAt = 0;
  /** Called every few seconds while the chart has candles, even if no prices arrive. */
  onCheck: (() => void) | null = null;
  private readonly _view = new BeatView(() => this._draw());
  private _hasPrice = false;
  private _isDirty = false;
  private _drawnPrice = 0;
  /**
   * For a few seconds after the user has clicked or scrolled on the chart, new bars don't scroll it. `steps` is the
   * number of bars by which the chart must be scrolled afterwards. `end` is the right end of the visible range. If this
   * end changes in the meantime, the user has scrolled, so `steps` is ignored.
   */
  private _dueSteps = NO_DUE_STEPS;

  constructor(private readonly _panel: LivePanel) {}

  start(): void {
    this.markAlive();
    this._hasPrice = false;
    this._panel.setStatus("opening");
  }

  /** True if the newest bar shows a price that arrived after the last `start`. */
  get hasPrice(): boolean {
    return this._hasPrice;
  }

  /** Call after each current price for the newest bar. The first call after `start` sets the status to "live". */
  priced(): void {
    if (this._hasPrice) return;
    this._hasPrice = true;
    this._panel.setStatus("live");
  }

  closed(): void {
    this._panel.setStatus("dead");
  }

  markAlive(): void {
    this.lastPriceAt = steadyNow();
  }

  newest(): Candle | undefined {
    const bars = this._panel.bars();
    return bars[bars.length - 1];
  }

  /**
   * Call when a live price changes the bar that begins at `time`. Live prices give only an estimate of the bar, so
   * `renew` later replaces this bar and all newer ones with the account's own bars.
   */
  noteMeansFrom(time: number): void {
    const { meansSinceRef } = this._panel;
    if (time < meansSinceRef.current) meansSinceRef.current = time;
  }

  /**
   * Returns the start of the oldest bar that contains live prices. If there is none, returns the start of the newest
   * bar.
   */
  touchedSince(): number {
    return Math.min(this._panel.meansSinceRef.current, this.newest()?.time ?? Number.POSITIVE_INFINITY);
  }

  append(bar: Candle): void {
    const bars = this._panel.bars();
    bars.push(bar);
    dropSurplus(bars);
    this.changed();
  }

  /**
   * Replaces the bars that contain live prices with the account's own bars (`own`). The replaced bars lack everything
   * that was traded while no prices arrived, for example while the computer slept.
   *
   * Replaced bars that are missing in `own` are removed, unless they are newer than the last bar of `own`. `now` is the
   * time on the account's clock. Bars after `now` are removed, too, because they were added before the clock was set
   * back.
   *
   * After the computer has slept for days, there can be a gap between the chart's older bars and the first bar of
   * `own`. Then the older bars are removed, because a chart must not have a gap. They are loaded again when the user
   * scrolls back.
   */
  renew(own: readonly Candle[], now: number): void {
    const bars = this._panel.bars();
    const [first, newest] = [own[0], own.at(-1)];
    const since = (bars.at(-1)?.time ?? 0) > now ? (first?.time ?? 0) : this.touchedSince();
    if (!first || !newest || newest.time < since) return;
    const isCut = first.time > since && own.length >= HISTORY_MIN_COUNT;
    const from = isCut ? 0 : bars.findLastIndex(({ time }) => time < Math.max(since, first.time)) + 1;
    const replaced = bars.splice(from);
    const later = replaced.filter(({ time }) => time > newest.time && time <= now);
    const tail = [...own.filter(({ time }) => time >= since), ...later];
    bars.push(...tail);
    // The newest bar may still be running, so replace it again next time.
    this._panel.meansSinceRef.current = newest.time;

    // The chart library can't remove a single bar. So if a bar was removed, write all bars again.
    const isKept = replaced.every((bar) => tail.some(({ time }) => time === bar.time));
    const changed = firstChangedBar(replaced, tail);
    if (isKept && tail.length === replaced.length && changed >= tail.length - 1) {
      if (changed < tail.length) this.changed();
      return;
    }
    quietly(() => this.write(bars, isKept ? from + changed : 0));
    dropSurplus(bars);
    this._panel.barsChanged();
  }

  /**
   * Writes the bars from index `from` to the chart. Use this if more than the newest bar has changed. Returns false if
   * there is no chart.
   */
  write(bars: readonly Candle[], from: number): boolean {
    const chart = this._panel.chart();
    if (!chart) return false;
    const newest = chart.newestTime;
    const isWritten = chart.setSeriesData(bars, from);
    if (newest > 0) this._follow(chart, chart.barsAfter(newest));
    return isWritten;
  }

  replaceNewest(bar: Candle): void {
    const bars = this._panel.bars();
    bars[bars.length - 1] = bar;
    this.changed();
  }

  /** Call after the newest bar was changed. A chart behind another tab is drawn later, when its tab is opened. */
  changed(): void {
    this._isDirty = true;
    this.draw();
  }

  /** Draws the bars only if they have changed, because the chart library goes through all bars each time. */
  draw(): void {
    const chart = this._panel.chart();
    const newest = this.newest();
    if (!this._isDirty || !newest || !chart?.isOnPage()) return;
    const isMove = newest.time !== chart.newestTime || chart.pixelsBetween(this._drawnPrice, newest.close) >= 1;
    this._view.changed(isMove ? undefined : FIGURE_EVERY_MS);
  }

  stop(): void {
    this._view.end();
  }

  private _draw(): void {
    const bars = this._panel.bars();
    const chart = this._panel.chart();
    const newest = this.newest();
    if (!chart || !newest) return;
    this._isDirty = false;
    this._drawnPrice = newest.close;
    try {
      const added = chart.writeNewest(bars);
      if (added > 0) {
        this._follow(chart, added);
        this._panel.barsChanged();
      }
      this._panel.priceChanged();
    } catch {
      // Ignore the error, because the next price will be drawn anyway.
    }
  }

  private _follow(chart: PriceChart, added: number): void {
    const { range } = chart.view;
    if (!range || added <= 0) return;
    // While the user is using the chart, new bars don't scroll it. `_dueSteps` counts these bars, so that the chart is
    // scrolled later. Ignore them if the visible range has changed since they arrived.
    const due = added + (Math.abs(this._dueSteps.end - range.to) < 0.01 ? this._dueSteps.steps : 0);
    const isAlways = this._panel.autoScroll();
    const isBusy = !isAlways && steadyNow() - this._panel.lastInputMs() < USER_PAUSE_MS;
    this._dueSteps = isBusy ? { steps: due, end: range.to } : NO_DUE_STEPS;
    if (isBusy) return;
    const room = range.to - (chart.lastPosition() - due);
    const steps = isAlways ? due : stepsToFollow(room, due, this._panel.marginBars());
    if (steps > 0) chart.view.moveTo({ from: range.from + steps, to: range.to + steps });
  }
}

function dropSurplus(bars: Candle[]): void {
  if (bars.length > MAX_CHART_BARS) bars.splice(0, bars.length - MAX_CHART_BARS);
}
