import type { MarketTrade } from "../../feeds/streams/trades";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import { BarVolume } from "./bar-volume";
import { analyzeFootprint, bucketTradesByPrice, type FootprintAnalysis } from "./footprint-candle";
import { type Seconds, TradeGaps } from "./trade-gaps";

const MAX_BARS = 500;
const HOUR_MS = 3_600_000;

/** The calculated footprint of a bar, and the values that it was calculated from. */
interface Made {
  analysis: FootprintAnalysis | null;
  buckets: number;
  ratio: number;
  low: number;
  high: number;
  trades: number;
}

interface Bar {
  /** The period of this bar. It ends when the next bar begins. */
  seconds: Seconds;
  volume: BarVolume;
  made: Made | null;
  isStale: boolean;
}

/**
 * Collects the trades of a chart's bars, and calculates each bar's footprint: its volume bought and sold at each price.
 */
export class Footprints {
  readonly gaps: TradeGaps;
  private readonly _bars = new Map<number, Bar>();
  private _hasNews = false;
  /** True if `publish` has released new trades that the chart hasn't painted yet. */
  hasUnpainted = false;

  constructor(private readonly _timeframe: string) {
    this.gaps = new TradeGaps(firstSecond(_timeframe, worldTime()));
  }

  /** Adds a trade to its bar, which may not be on the chart yet: after an outage, trades can arrive before candles. */
  add({ ts, price, size, side }: MarketTrade): void {
    const bucket = barBucket(this._timeframe, ts);
    if (!bucket) return;
    this._barOf(bucket.time, bucket.nextTime).volume.add(price, side, size);
    this._hasNews = true;
  }

  /**
   * Makes the trades that were added since the last call visible in the results of `of` and `wholeOf`. Call this at
   * intervals instead of after each trade, because the user can't read numbers that change all the time.
   */
  publish(): void {
    if (!this._hasNews) return;
    this._hasNews = false;
    this.hasUnpainted = true;
    for (const bar of this._bars.values()) bar.isStale = bar.made?.trades !== bar.volume.tradeCount;
  }

  get isEmpty(): boolean {
    return this._bars.size === 0;
  }

  /** Returns the footprint of a bar, or null if the bar has no trades. Recalculates it only if something changed. */
  of({ time, low, high }: Candle, buckets: number, ratio: number): FootprintAnalysis | null {
    const bar = this._bars.get(time);
    if (!bar) return null;
    const { volume, made } = bar;
    const isSame =
      made &&
      !bar.isStale &&
      made.low === low &&
      made.high === high &&
      made.buckets === buckets &&
      made.ratio === ratio;
    if (isSame) return made.analysis;
    const analysis = analyzeFootprint(bucketTradesByPrice(volume.volumes(), low, high, buckets), ratio);
    bar.made = { analysis, low, high, buckets, ratio, trades: volume.tradeCount };
    bar.isStale = false;
    return analysis;
  }

  /**
   * Like `of`, but returns null if trades of the bar are missing. Use it for ended bars, because the chart shows a note
   * about missing trades only beside the running bar.
   */
  wholeOf(bar: Candle, buckets: number, ratio: number): FootprintAnalysis | null {
    return this.missingIn(bar.time) ? null : this.of(bar, buckets, ratio);
  }

  /**
   * Returns the period within a bar for which trades are missing. Returns null if none are missing, or if no trade of
   * the bar is known, because the bar then has no footprint.
   */
  missingIn(time: number): Seconds | null {
    const bar = this._bars.get(time);
    return bar ? this.gaps.missingIn(bar.seconds) : null;
  }

  private _barOf(from: number, to: number): Bar {
    const known = this._bars.get(from);
    if (known) return known;
    const bar = { seconds: { from, to }, volume: new BarVolume(), made: null, isStale: true };
    this._bars.set(from, bar);
    // Look for the oldest bar by time, because recorded trades can add older bars after newer ones.
    if (this._bars.size > MAX_BARS) this._bars.delete(Math.min(...this._bars.keys()));
    return bar;
  }
}

/**
 * Returns the beginning of the period for which trades are needed, in Unix seconds. The period covers the bars of the
 * last hour and the whole running bar.
 */
function firstSecond(timeframe: string, now: number): number {
  const first = barBucket(timeframe, now - HOUR_MS)?.nextTime ?? 0;
  return Math.min(first, barBucket(timeframe, now)?.time ?? first);
}
