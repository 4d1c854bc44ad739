import type { PriceVolume } from "./footprint-candle";

/** Far more prices than a candle has bands. */
const MOST_PRICES = 2000;

/**
 * What was traded within one bar, summed by price: a day's bar sees a million trades. When it spans too many prices, near
 * ones are summed together.
 */
export class BarVolume {
  /** How many trades it holds. */
  trades = 0;
  private _volumes = new Map<number, PriceVolume>();
  /** Prices are rounded to it; 0 keeps each as it is. */
  private _step = 0;

  add(price: number, side: "buy" | "sell", size: number): void {
    this.trades++;
    this._add(price, side === "buy" ? size : 0, side === "buy" ? 0 : size);
    if (this._volumes.size > MOST_PRICES) this._widen();
  }

  volumes(): Iterable<PriceVolume> {
    return this._volumes.values();
  }

  private _add(price: number, buys: number, sells: number): void {
    const rounded = this._step > 0 ? Math.round(price / this._step) * this._step : price;
    const known = this._volumes.get(rounded);
    if (known) {
      known.buys += buys;
      known.sells += sells;
    } else this._volumes.set(rounded, { price: rounded, buys, sells });
  }

  private _widen(): void {
    const before = [...this._volumes.values()];
    const prices = before.map(({ price }) => price);
    this._step = (2 * (Math.max(...prices) - Math.min(...prices))) / MOST_PRICES;
    this._volumes = new Map();
    for (const { price, buys, sells } of before) this._add(price, buys, sells);
  }
}
