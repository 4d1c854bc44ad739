import { VALUE_AREA_SHARE, valueArea } from "../../../indicators/profiles/price-steps";
import type { Candle } from "../../../state/types";

/** One of the zones of equal height into which the price range is divided. */
export interface ProfileZone {
  index: number;
  priceLow: number;
  priceHigh: number;
  priceMid: number;
  volume: number;
  inValueArea: boolean;
  /** True if the zone has much more (`isHvn`) or much less (`isLvn`) volume than the average zone. */
  isHvn: boolean;
  isLvn: boolean;
}

export interface VolumeProfile {
  /** The zone with the lowest prices comes first. */
  buckets: ProfileZone[];
  priceMin: number;
  priceMax: number;
  /** The middle of the zone with the most volume, and the edges of the value area. Null if there is no volume. */
  poc: number | null;
  vah: number | null;
  val: number | null;
  totalVolume: number;
  maxBucketVolume: number;
}

export interface VolumeProfileOptions {
  buckets: number;
  /** The share of the total volume that the value area contains, from 0 to 1. */
  valueAreaPercent: number;
  /** "range" spreads a candle's volume over its whole range. "close" puts it at the closing price. */
  distribution: "range" | "close";
  hvnFactor: number;
  lvnFactor: number;
}

export const VOLUME_PROFILE_DEFAULTS: Readonly<VolumeProfileOptions> = {
  buckets: 24,
  valueAreaPercent: VALUE_AREA_SHARE,
  distribution: "range",
  hvnFactor: 1.3,
  lvnFactor: 0.5,
};

const EMPTY: Readonly<VolumeProfile> = {
  buckets: [],
  priceMin: 0,
  priceMax: 0,
  poc: null,
  vah: null,
  val: null,
  totalVolume: 0,
  maxBucketVolume: 0,
};

/** Returns how much was traded in each price zone. */
export function computeVolumeProfile(
  all: readonly Candle[],
  options: Partial<VolumeProfileOptions> = {},
): VolumeProfile {
  const { buckets, valueAreaPercent, distribution, hvnFactor, lvnFactor } = { ...VOLUME_PROFILE_DEFAULTS, ...options };
  const candles = all.filter(({ high, low }) => Number.isFinite(high) && Number.isFinite(low));
  if (candles.length === 0) return EMPTY;
  const count = Math.max(1, Math.floor(buckets));
  const { low, high } = rangeOf(candles);
  const step = (high - low) / count;
  const zoneOf = (price: number) => Math.min(count - 1, Math.max(0, Math.floor((price - low) / step)));

  const volumes = new Array<number>(count).fill(0);
  for (const candle of candles) {
    const { volume = 0, close } = candle;
    if (!(volume > 0)) continue;
    const [from, to] = distribution === "close" ? [close, close] : [candle.low, candle.high];
    const [first, last] = [zoneOf(from), zoneOf(to)];
    for (let at = first; at <= last; at++) volumes[at] = (volumes[at] as number) + volume / (last - first + 1);
  }

  const totalVolume = volumes.reduce((sum, volume) => sum + volume, 0);
  const maxBucketVolume = Math.max(...volumes);
  const fullest = volumes.indexOf(maxBucketVolume);
  const hasVolume = totalVolume > 0;
  const [bottom, top] = hasVolume ? valueArea(volumes, fullest, totalVolume * shareOf(valueAreaPercent)) : [0, -1];
  const mean = totalVolume / volumes.filter((volume) => volume > 0).length;
  return {
    buckets: volumes.map((volume, index) => ({
      index,
      priceLow: low + index * step,
      priceHigh: low + (index + 1) * step,
      priceMid: low + (index + 0.5) * step,
      volume,
      inValueArea: index >= bottom && index <= top,
      isHvn: volume >= mean * hvnFactor,
      isLvn: volume > 0 && volume <= mean * lvnFactor,
    })),
    priceMin: low,
    priceMax: high,
    poc: hasVolume ? low + (fullest + 0.5) * step : null,
    vah: hasVolume ? low + (top + 1) * step : null,
    val: hasVolume ? low + bottom * step : null,
    totalVolume,
    maxBucketVolume,
  };
}

/** Returns the price range of all candles. If there is only one price, extends the range slightly upwards. */
function rangeOf(candles: readonly Candle[]): { low: number; high: number } {
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const candle of candles) {
    low = Math.min(low, candle.low);
    high = Math.max(high, candle.high);
  }
  return { low, high: high > low ? high : low + (Math.abs(low) * 1e-4 || 1) };
}

const shareOf = (percent: number) => (Number.isNaN(percent) ? VALUE_AREA_SHARE : Math.min(1, Math.max(0.01, percent)));
