import type { MarketTrade } from "../../feeds/streams/trades";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";
import { BarVolume } from "./bar-volume";
import { analyzeFootprint, bucketTradesByPrice, type FootprintAnalysis } from "./footprint-candle";
import { type Seconds, TradeGaps } from "./trade-gaps";

const MAX_BARS = 500;
const HOUR_MS = 3_600_000;

/** What a bar's footprint was made of. */
interface Made {
  analysis: FootprintAnalysis | null;
  buckets: number;
  ratio: number;
  low: number;
  high: number;
  trades: number;
}

interface Bar {
  /** When it begins, and the next one. */
  seconds: Seconds;
  volume: BarVolume;
  made: Made | null;
  isStale: boolean;
}

/** The footprints of a chart's bars, from the trades that it is told. */
export class Footprints {
  readonly gaps: TradeGaps;
  private readonly _bars = new Map<number, Bar>();
  private _hasNews = false;
  /** Published, and not painted yet. */
  isAwaited = false;

  constructor(private readonly _timeframe: string) {
    this.gaps = new TradeGaps(firstSecond(_timeframe, worldTime()));
  }

  /** The trade's bar may not be on the chart yet: after an outage the trades are back before the candles. */
  add({ ts, price, size, side }: MarketTrade): void {
    const bucket = barBucket(this._timeframe, ts);
    if (!bucket) return;
    this._barOf(bucket.time, bucket.nextTime).volume.add(price, side, size);
    this._hasNews = true;
  }

  /** Lets the trades since the last call be seen: numbers that change with each trade can't be read. */
  publish(): void {
    if (!this._hasNews) return;
    this._hasNews = false;
    this.isAwaited = true;
    for (const bar of this._bars.values()) bar.isStale = bar.made?.trades !== bar.volume.trades;
  }

  get isEmpty(): boolean {
    return this._bars.size === 0;
  }

  /** Made anew only when it would be another one. */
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
    bar.made = { analysis, low, high, buckets, ratio, trades: volume.trades };
    bar.isStale = false;
    return analysis;
  }

  /** For a bar that has ended: nothing where trades are missing, since a part would pass for the whole. */
  wholeOf(bar: Candle, buckets: number, ratio: number): FootprintAnalysis | null {
    return this.missingIn(bar.time) ? null : this.of(bar, buckets, ratio);
  }

  /** What is missing in a bar's footprint; null when it is whole, or there is none. */
  missingIn(time: number): Seconds | null {
    const bar = this._bars.get(time);
    return bar ? this.gaps.missingIn(bar.seconds) : null;
  }

  private _barOf(from: number, to: number): Bar {
    const known = this._bars.get(from);
    if (known) return known;
    const bar = { seconds: { from, to }, volume: new BarVolume(), made: null, isStale: true };
    this._bars.set(from, bar);
    // Records bring older bars after newer ones.
    if (this._bars.size > MAX_BARS) this._bars.delete(Math.min(...this._bars.keys()));
    return bar;
  }
}

/** The bars of the last hour are wanted, and the running one, however long it is. */
function firstSecond(timeframe: string, now: number): number {
  const first = barBucket(timeframe, now - HOUR_MS)?.nextTime ?? 0;
  return Math.min(first, barBucket(timeframe, now)?.time ?? first);
}
