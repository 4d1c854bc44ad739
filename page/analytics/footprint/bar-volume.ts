import type { PriceVolume } from "./footprint-candle";

/**
 * The maximum number of different prices that are stored for a bar. If there are more, prices are rounded. This hardly
 * changes the footprint, because a footprint has far fewer price bands.
 */
const MOST_PRICES = 2000;

/**
 * Sums the trades of one bar by price. Single trades aren't stored, because a daily bar can contain a million of them.
 * If the bar has too many different prices, neighbouring prices are combined.
 */
export class BarVolume {
  tradeCount = 0;
  private _volumes = new Map<number, PriceVolume>();
  /** Prices are rounded to multiples of this step. 0 means that they aren't rounded. */
  private _step = 0;

  add(price: number, side: "buy" | "sell", size: number): void {
    this.tradeCount++;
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
