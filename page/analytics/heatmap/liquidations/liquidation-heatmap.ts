import { recordedNameOf } from "../../../feeds/base-coin";
import {
  hasLiquidationFeed,
  type LiquidationPoint,
  parseLiquidationHistory,
} from "../../../feeds/liquidations/liquidations";
import { marketDigits } from "../../../feeds/use-known-accounts";
import { marketHistoryApi } from "../../../state/server/market-history-routes";
import { worldTime } from "../../../state/when";
import { ColumnPool, steadyColumns } from "../draw/heat-grid";
import { HEAT_PALETTES, type PaletteName } from "../draw/palettes";
import type { HeatDot } from "../draw/prices";
import { type HeatmapRenderResult, renderHeatmap, TIME_AXIS_PX } from "../draw/render-heatmap";
import { Heatmap, type HeatmapFacts } from "../heatmap";
import { HistoryKeeper } from "../history/history-keeper";
import { missingSpan } from "../history/loaded-spans";
import { readPages } from "../history/read-pages";
import { DAY_MS, heatmapTimeWindow } from "../view/heatmap-view";
import { autoPriceRangeForEvents, gridFromWeightedEvents } from "./event-grid";

export const BIG_LIQUIDATION_USDT = 100_000;

export interface LiquidationFacts extends HeatmapFacts {
  hasData: boolean;
}

const SPAN_MINUTES = 1440;
const LOOKBACK_MS = 30 * DAY_MS;
const MOST_PAGES = 4;
const CHUNK = 400;
const LEAST_GAP_MS = 60_000;
const MOST_DOTS = 250;
/**
 * The heatmap stops loading its history when it has this many liquidations. An active market has more than 1000 a day,
 * and the heatmap shows up to 30 days.
 */
const MOST_EVENTS = 60_000;

/** Shows past liquidations over time and price. Large ones are drawn as dots. */
export class LiquidationHeatmap extends Heatmap<LiquidationFacts> {
  protected override readonly redrawMs = 1000;
  protected override readonly history = this._createHistory();
  private readonly _columns = new ColumnPool();
  private _palette: PaletteName = "magma";
  private _live: readonly LiquidationPoint[] = [];
  /** The live liquidations are complete from this time on. */
  private _liveFrom = worldTime();

  constructor(symbol: string) {
    super(symbol, SPAN_MINUTES);
  }

  setPalette(palette: PaletteName): void {
    this._palette = palette;
    this.redraw();
  }

  /** Replaces the live liquidations. The oldest must come first. */
  setLive(events: readonly LiquidationPoint[]): void {
    const [before, first] = [this._live[0], events[0]];
    // If the list has dropped its oldest events, all events before its first one must now come from the server.
    if (before && first && first.ts > before.ts) this._liveFrom = Math.max(this._liveFrom, first.ts);
    this._live = events;
    this.changed();
  }

  protected override paint(
    context: CanvasRenderingContext2D,
    width: number,
    height: number,
  ): HeatmapRenderResult | null {
    const timeRange = heatmapTimeWindow(this.view, this.now());
    const { t0, t1 } = timeRange;
    const { candles, view } = this;
    const firstLive = this._live[0]?.ts ?? Number.POSITIVE_INFINITY;
    const events = [...this.history.items.filter(({ ts }) => ts < firstLive), ...this._live].filter(
      ({ ts }) => ts >= t0,
    );
    const priceRange = view.autoPrice
      ? autoPriceRangeForEvents({ candles, events, t0, t1, last: this.priceRange })
      : { low: view.priceLow, high: view.priceHigh };
    if (!priceRange || !(priceRange.high > priceRange.low)) return null;
    this.priceRange = priceRange;

    const place = {
      ...steadyColumns(timeRange, Math.max(60, Math.min(480, Math.floor(width / 3)))),
      prices: priceRange,
      rows: Math.max(40, Math.min(160, Math.floor((height - TIME_AXIS_PX) / 3))),
    };
    return renderHeatmap(context, {
      width,
      height,
      grid: {
        ...place,
        cols: gridFromWeightedEvents(events, place, ({ notionalUsdt }) => notionalUsdt, this._columns),
      },
      priceRange,
      timeRange,
      isPast: !this.view.followTime,
      palette: HEAT_PALETTES[this._palette],
      scale: { kind: "log" },
      digits: marketDigits(this.symbol, priceRange.high),
      candles,
      dots: largestOf(events),
    });
  }

  protected override readFacts(common: HeatmapFacts): LiquidationFacts {
    return { ...common, hasData: this._live.length + this.history.items.length + this.candles.length > 0 };
  }

  private _createHistory() {
    return new HistoryKeeper<LiquidationPoint>({
      failure: "[liq] Server-Historie (liquidations) nicht erreichbar — naechster Zoom/Pan versucht es erneut",
      missing: (loaded) => {
        const now = worldTime();
        const { t0, t1 } = heatmapTimeWindow(this.view, now);
        const known = [...loaded, { from: this._liveFrom, to: now }];
        return missingSpan(known, { from: Math.max(t0, now - LOOKBACK_MS), to: t1 }, LEAST_GAP_MS);
      },
      load: (range, signal) =>
        readPages(range, {
          list: "events",
          ask: (from, to) => marketHistoryApi.liquidations(recordedNameOf(this.symbol), from, to, signal),
          parse: (event) => parseLiquidationHistory({ events: [event] }, this.symbol)[0] ?? null,
          mostPages: hasLiquidationFeed(this.symbol) ? MOST_PAGES : 1,
          chunkSize: CHUNK,
          isAborted: () => signal.aborted,
        }),
      keptPeriod: () => this.keptPeriod(),
      mostItems: MOST_EVENTS,
      keyOf: ({ ts, price, side }) => `${ts} ${price} ${side}`,
      onChange: () => this.changed(),
    });
  }
}

/** Returns the dots of large liquidations. The largest come first, so that they don't cover the small ones. */
function largestOf(events: readonly LiquidationPoint[]): HeatDot[] {
  return events
    .flatMap(({ ts, price, side, notionalUsdt }) =>
      notionalUsdt !== null && notionalUsdt >= BIG_LIQUIDATION_USDT
        ? [{ t: ts, price, side, notional: notionalUsdt }]
        : [],
    )
    .sort((one, other) => other.notional - one.notional)
    .slice(0, MOST_DOTS);
}
