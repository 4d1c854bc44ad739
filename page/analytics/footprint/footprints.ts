import type { MarketTrade } from "../../feeds/streams/trades";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { BarVolume } from "./bar-volume";
import { analyzeFootprint, bucketTradesByPrice, type FootprintAnalysis } from "./footprint-candle";
import { RecentKeys } from "./recent-keys";

const MAX_BARS = 500;

/** What a bar's footprint was made of. */
interface Made {
  analysis: FootprintAnalysis | null;
  buckets: number;
  ratio: number;
  low: number;
  high: number;
  trades: number;
}

/** The footprints of a chart's bars, from the trades that it is told. */
export class Footprints {
  private readonly _bars = new Map<number, { volume: BarVolume; made: Made | null; isStale: boolean }>();
  private readonly _ids = new RecentKeys();
  private readonly _keys = new RecentKeys();
  private readonly _keysWithoutId = new RecentKeys();
  private _hasNews = false;
  /** Published, and not painted yet. */
  isAwaited = false;

  constructor(private readonly _timeframe: string) {}

  /**
   * Trades come live and from records that overlap: each counts once. One order often meets several of the same size at
   * once, which only their ids tell apart. The bar that one belongs to may not be on the chart yet: after an outage the
   * trades are back before the candles.
   */
  add({ tradeId, ts, price, size, side }: MarketTrade): void {
    const key = `${ts}:${price}:${size}`;
    if (tradeId ? this._ids.has(tradeId) || this._keysWithoutId.has(key) : this._keys.has(key)) return;
    const time = barBucket(this._timeframe, ts)?.time;
    if (time === undefined) return;
    if (tradeId) this._ids.add(tradeId);
    else this._keysWithoutId.add(key);
    this._keys.add(key);
    this._volumeOf(time).add(price, side, size);
    this._hasNews = true;
  }

  /** Records begin somewhere within a bar, which would show a part as the whole: it is left out unless it still runs. */
  addRecords(trades: readonly MarketTrade[]): void {
    const oldest = trades.reduce((time, { ts }) => Math.min(time, ts), Number.POSITIVE_INFINITY);
    const first = barBucket(this._timeframe, oldest);
    const isPart = first && first.nextTime * 1000 <= Date.now() && !this._bars.has(first.time);
    const from = isPart ? first.nextTime * 1000 : 0;
    for (const trade of trades) if (trade.ts >= from) this.add(trade);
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

  private _volumeOf(time: number): BarVolume {
    const known = this._bars.get(time);
    if (known) return known.volume;
    const volume = new BarVolume();
    this._bars.set(time, { volume, made: null, isStale: true });
    // Records bring older bars after newer ones.
    if (this._bars.size > MAX_BARS) this._bars.delete(Math.min(...this._bars.keys()));
    return volume;
  }
}
