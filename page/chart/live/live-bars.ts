import type { RefObject } from "react";
import { firstChangedBar, MAX_CHART_BARS } from "../../feeds/chart-data/candle-merge";
import type { Candle } from "../../state/types";
import type { StreamStatus } from "../contract";
import { quietly } from "../kit";
import type { PriceChart } from "../panel/price-chart";

const USER_PAUSE_MS = 8000;
/** How far, in bars, the view may have moved from the newest ones and still follows them. */
const FOLLOW_WINDOW = 3;

/** What live prices need of their panel; read anew each time. */
export interface LivePanel {
  bars(): Candle[];
  chart(): PriceChart | null;
  /** Empty bars that the user keeps to the right of the last one. */
  marginBars(): number;
  autoScroll(): boolean;
  /** When the user last touched the chart, in ms. */
  lastInputMs(): number;
  /** See `PanelRefs`. */
  meansSinceRef: RefObject<number>;
  setStatus(status: StreamStatus): void;
  /** Raises the counter of the bars. */
  barsChanged(): void;
  /** The newest bar has moved on the chart. */
  priceChanged(): void;
}

/** Brings live prices into the panel's bars at once, and onto the chart at most once per frame. */
export class LiveBars {
  /** When the last price came, in ms. */
  lastPriceMs = 0;
  /** Called every few seconds, whether prices come or not. */
  onCheck: (() => void) | null = null;
  private _frame = 0;

  constructor(private readonly _panel: LivePanel) {}

  start(): void {
    this.markAlive();
    this._panel.setStatus("live");
  }

  closed(): void {
    this._panel.setStatus("dead");
  }

  markAlive(): void {
    this.lastPriceMs = Date.now();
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
   * while the computer slept. `now` is by the account's clock: no bar stays that lies ahead of it.
   */
  renew(own: readonly Candle[], now: number): void {
    const since = this.touchedSince();
    const fresh = own.filter(({ time }) => time >= since);
    const [first, newest] = [fresh[0], fresh.at(-1)];
    if (!first || !newest) return;
    const bars = this._panel.bars();
    const from = bars.findLastIndex(({ time }) => time < first.time) + 1;
    const replaced = bars.splice(from);
    const later = replaced.filter(({ time }) => time > newest.time && time <= now);
    const tail = [...fresh, ...later];
    bars.push(...tail);
    this._panel.meansSinceRef.current = later[0]?.time ?? Number.POSITIVE_INFINITY;

    // The kit can't take a single bar away.
    const isKept = replaced.every((bar) => tail.some(({ time }) => time === bar.time));
    const changed = firstChangedBar(replaced, tail);
    if (isKept && tail.length === replaced.length && changed >= tail.length - 1) {
      this.changed();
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
    const last = chart.lastPosition();
    const isWritten = chart.setSeriesData(bars, from);
    // A hole of an hour may have been filled.
    this._follow(chart, chart.lastPosition() - last);
    return isWritten;
  }

  replaceNewest(bar: Candle): void {
    const bars = this._panel.bars();
    bars[bars.length - 1] = bar;
    this.changed();
  }

  /** The newest bar was changed in place. A chart behind another tab is written when it comes back. */
  changed(): void {
    if (this._frame === 0 && this._panel.chart()?.isOnPage()) this._frame = requestAnimationFrame(this._draw);
  }

  stop(): void {
    cancelAnimationFrame(this._frame);
    this._frame = 0;
  }

  private readonly _draw = (): void => {
    this._frame = 0;
    const bars = this._panel.bars();
    const chart = this._panel.chart();
    if (!chart || bars.length === 0) return;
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
  };

  /** Who looks at the newest bars goes on seeing them; who looks back is left in peace. */
  private _follow(chart: PriceChart, added: number): void {
    const range = chart.visibleLogicalRange();
    if (!range || added <= 0) return;
    if (!this._panel.autoScroll()) {
      if (Date.now() - this._panel.lastInputMs() < USER_PAUSE_MS) return;
      // As it was when the first of them came: many come at once after a pause.
      const count = chart.lastPosition() + 2 - added;
      const isNear =
        range.to >= count - FOLLOW_WINDOW && range.to <= count - 1 + this._panel.marginBars() + FOLLOW_WINDOW;
      if (!isNear) return;
    }
    chart.setVisibleLogicalRange({ from: range.from + added, to: range.to + added });
  }
}

function dropSurplus(bars: Candle[]): void {
  if (bars.length > MAX_CHART_BARS) bars.splice(0, bars.length - MAX_CHART_BARS);
}
