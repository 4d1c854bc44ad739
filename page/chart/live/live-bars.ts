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
/** A price that stays within a pixel changes only a figure, which takes longer to read. */
const FIGURE_EVERY_MS = 300;
const NOTHING_LEFT_OUT = { steps: 0, end: Number.NaN };

/** What live prices need of their panel; read anew each time. */
export interface LivePanel {
  bars(): Candle[];
  chart(): PriceChart | null;
  /** Empty bars that the user keeps to the right of the last one. */
  marginBars(): number;
  autoScroll(): boolean;
  /** When the user last touched the chart, by the steady clock. */
  lastInputMs(): number;
  /** See `PanelRefs`. */
  meansSinceRef: RefObject<number>;
  setStatus(status: StreamStatus): void;
  /** Raises the counter of the bars. */
  barsChanged(): void;
  /** The newest bar has moved on the chart. */
  priceChanged(): void;
}

/** Brings live prices into the panel's bars at once, and onto the chart a few times a second. */
export class LiveBars {
  /** When the last price came, by `steadyNow`. */
  lastPriceAt = 0;
  /** Called every few seconds, whether prices come or not. */
  onCheck: (() => void) | null = null;
  private readonly _view = new BeatView(() => this._draw());
  private _hasPrice = false;
  private _isDirty = false;
  private _drawnPrice = 0;
  /** How far the view should have moved on while the user was busy with the chart, and its end then. */
  private _leftOut = NOTHING_LEFT_OUT;

  constructor(private readonly _panel: LivePanel) {}

  start(): void {
    this.markAlive();
    this._hasPrice = false;
    this._panel.setStatus("opening");
  }

  /** Whether the newest bar stands at a price that came since the start. */
  get hasPrice(): boolean {
    return this._hasPrice;
  }

  /** The newest bar stands at the price of now. */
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

  /** From this bar on, prices are means of bid and ask. */
  holdsMeansFrom(time: number): void {
    const { meansSinceRef } = this._panel;
    if (time < meansSinceRef.current) meansSinceRef.current = time;
  }

  /** The first bar that live prices made or moved, else the newest one. */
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
   * Lays the account's own bars over those that live prices made, which miss what was traded while nobody listened, as
   * while the computer slept. What the account doesn't have never was. `now` is by the account's clock: no bar stays that
   * lies ahead of it, as when that clock went back. After days of sleep the answer is cut, and doesn't join on to what was
   * there: that goes, since a chart shows no hole, and who looks back loads it anew.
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
    // The newest one may still run.
    this._panel.meansSinceRef.current = newest.time;

    // The kit can't take a single bar away.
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

  /** Writes a list in which more than the newest bar changed; see `ChartCandleView.setSeriesData`. */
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

  /** The newest bar was changed in place. A chart behind another tab is written when it comes back. */
  changed(): void {
    this._isDirty = true;
    this.draw();
  }

  /** Brings what was changed onto the chart, if anything was: each write has the kit go through all bars. */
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
      // The next price writes again.
    }
  }

  private _follow(chart: PriceChart, added: number): void {
    const { range } = chart.view;
    if (!range || added <= 0) return;
    // Steps that were left out are made up, unless the user has moved the view.
    const due = added + (Math.abs(this._leftOut.end - range.to) < 0.01 ? this._leftOut.steps : 0);
    const isAlways = this._panel.autoScroll();
    const isBusy = !isAlways && steadyNow() - this._panel.lastInputMs() < USER_PAUSE_MS;
    this._leftOut = isBusy ? { steps: due, end: range.to } : NOTHING_LEFT_OUT;
    if (isBusy) return;
    const room = range.to - (chart.lastPosition() - due);
    const steps = isAlways ? due : stepsToFollow(room, due, this._panel.marginBars());
    if (steps > 0) chart.view.moveTo({ from: range.from + steps, to: range.to + steps });
  }
}

function dropSurplus(bars: Candle[]): void {
  if (bars.length > MAX_CHART_BARS) bars.splice(0, bars.length - MAX_CHART_BARS);
}
