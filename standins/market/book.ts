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

const REMEMBERED = 200_000;

/** How much stands at each price. Most of it stays from one look to the next, and there are ten looks a second. */
class Orders {
  private readonly noise: Noise;
  private readonly known = new Map<number, { lot: number; phase: number; grid: number; epoch: number; lots: number }>();

  constructor(seed: number) {
    this.noise = new Noise(seed);
  }

  /** `age` counts the lifetimes of an order. */
  lots(price: number, grid: number, age: number): number {
    let order = this.known.get(price);
    if (!order) {
      if (this.known.size > REMEMBERED) this.known.clear();
      this.noise.at(40, price);
      order = { lot: this.noise.uniform() ** -0.55, phase: this.noise.uniform(), grid: 0, epoch: 0, lots: 0 };
      this.known.set(price, order);
    }
    const epoch = Math.floor(age + order.phase);
    if (order.epoch !== epoch || order.grid !== grid) {
      const part = 0.6 + 0.8 * this.noise.at(41 + grid, price + epoch * 7919).uniform();
      Object.assign(order, { grid, epoch, lots: order.lot * Math.sqrt(grid) * part });
    }
    return order.lots;
  }
}

const markets = new WeakMap<PriceProcess, Map<string, Orders>>();

function ordersOf(market: PriceProcess, name: string): Orders {
  const books = markets.get(market) ?? new Map<string, Orders>();
  markets.set(market, books);
  const orders = books.get(name) ?? new Orders(hashText(name, market.seed));
  books.set(name, orders);
  return orders;
}

/**
 * The order book at a moment. It always fits the last trade, and a large order stays where it is while the price moves:
 * walls come, are eaten and are pulled.
 * `share` is the part of the whole market's depth that stands on the venue.
 */
export function bookAt(market: PriceProcess, name: string, at: number, levels = 5000, share = 1): Book {
  const listing = market.listing(name);
  const last = listing && lastStep(market, name, at);
  const book: Book = { bids: new Map(), asks: new Map() };
  if (!last) return book;
  const orders = ordersOf(market, listing.name);
  const scale = 10 ** listing.digits;
  const lots = 10 ** listing.volumeDigits;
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
        const wall = price % round === 0 ? 14 : price % (round / 2) === 0 ? 6 : 1;
        const size = usual * wall * orders.lots(price, grid, at / lifetime);
        side.set(price / scale, Math.max(1, Math.round(size * lots)) / lots);
      }
    }
  }
  for (const [side, price, size] of market.wallsOf(listing.name).at(at)) {
    const levels = side === "bid" ? book.bids : book.asks;
    const before = levels.get(price);
    if (before !== undefined) levels.set(price, Math.round((before + size * share) * lots) / lots);
  }
  return book;
}
