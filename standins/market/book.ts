import type { PriceProcess } from ".";
import { hashText, Noise } from "./noise";
import { lastStep } from "./tape";

/** Price to size, best price first. */
export interface Book {
  bids: Map<number, number>;
  asks: Map<number, number>;
}

/**
 * Close to the price there is an order at every tick; further away only at rounder prices, and they change more rarely.
 * [grid in ticks, levels, how long an order stays in ms]
 */
const BANDS = [
  [1, 50, 900],
  [10, 200, 6000],
  [50, 800, 40_000],
  [200, 1000, 150_000],
] as const;

/**
 * The order book at a moment. It always fits the last trade, and a large order stays where it is while the price moves.
 * `share` is the part of the whole market's depth that stands on the venue.
 */
export function bookAt(market: PriceProcess, name: string, at: number, levels = 5000, share = 1): Book {
  const listing = market.listing(name);
  const last = listing && lastStep(market, name, at);
  const book: Book = { bids: new Map(), asks: new Map() };
  if (!last) return book;
  const noise = new Noise(hashText(listing.name, market.seed));
  const scale = 10 ** listing.digits;
  const usual = listing.dailyVolume * 0.000012 * share;
  const round = 10 ** Math.max(1, Math.floor(Math.log10(last.price)) - 1);
  const ask = last.side === "buy" ? last.price : last.price + 1;

  for (const [side, direction] of [
    [book.bids, -1],
    [book.asks, 1],
  ] as const) {
    let price = direction === 1 ? ask : ask - 1;
    for (const [grid, count, lifetime] of BANDS) {
      price = direction === 1 ? Math.ceil(price / grid) * grid : Math.floor(price / grid) * grid;
      for (let index = 0; index < count && side.size < levels && price > 0; index++, price += direction * grid) {
        noise.at(40, price);
        const lot = noise.uniform() ** -0.55;
        const epoch = Math.floor(at / lifetime + noise.uniform());
        const wall = price % round === 0 ? 14 : price % (round / 2) === 0 ? 6 : 1;
        const size =
          usual * lot * wall * Math.sqrt(grid) * (0.6 + 0.8 * noise.at(41 + grid, price + epoch * 7919).uniform());
        const rounded = Number(size.toFixed(listing.volumeDigits));
        side.set(price / scale, rounded || 10 ** -listing.volumeDigits);
      }
    }
  }
  return book;
}
