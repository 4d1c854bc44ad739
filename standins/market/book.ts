import type { PriceProcess } from ".";
import { hashText, Noise } from "./noise";
import { lastStep } from "./tape";
import { WALL_GRID } from "./walls";

/** Price to size, best price first. */
export interface Book {
  bids: Map<number, number>;
  asks: Map<number, number>;
}

/**
 * Further away there are orders only at rounder prices, and they change more rarely.
 * [grid in ticks, prices on it, how long an order stays in ms]
 */
const BANDS = [
  [1, 200, 900],
  [10, 200, 6000],
  [50, 800, 40_000],
  [200, 1000, 150_000],
] as const;
/** A price stays empty, or taken, for so many lifetimes of an order. */
const STAY = 50;
/** The finer the prices, the more of them are empty: where a tick is a millionth of the price, two in three. */
const TAKEN = 350;

/** People like round prices. [part of the roundest one, how much more stands there] */
const ROUND = [
  [1, 14],
  [2, 6],
  [10, 3],
  [100, 2],
] as const;

const REMEMBERED = 200_000;

interface Order {
  lot: number;
  phase: number;
  grid: number;
  epoch: number;
  lots: number;
  /** Between 0 and 1: the price is taken on venues where that many of them are. */
  rank: number;
}

/** How much stands at each price. Most of it stays from one look to the next, and there are ten looks a second. */
class Orders {
  private readonly noise: Noise;
  private readonly known = new Map<number, Order>();

  constructor(seed: number) {
    this.noise = new Noise(seed);
  }

  /** `age` counts the lifetimes of an order. */
  at(price: number, grid: number, age: number): Readonly<Order> {
    let order = this.known.get(price);
    if (!order) {
      if (this.known.size > REMEMBERED) this.known.clear();
      this.noise.at(40, price);
      order = { lot: this.noise.uniform() ** -0.55, phase: this.noise.uniform(), grid: 0, epoch: 0, lots: 0, rank: 0 };
      this.known.set(price, order);
    }
    const epoch = Math.floor(age + order.phase);
    if (order.epoch !== epoch || order.grid !== grid) {
      const part = 0.6 + 0.8 * this.noise.at(41 + grid, price + epoch * 7919).uniform();
      const rank = this.noise.at(45 + grid, price + Math.floor(epoch / STAY) * 7919).uniform();
      Object.assign(order, { grid, epoch, lots: order.lot * Math.sqrt(grid) * part, rank });
    }
    return order;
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
    const best = direction === 1 ? ask : ask - 1;
    let price = best;
    for (const [grid, count, lifetime] of BANDS) {
      const taken = share * Math.min(1, TAKEN * Math.sqrt(grid / last.price));
      price = direction === 1 ? Math.ceil(price / grid) * grid : Math.floor(price / grid) * grid;
      for (let index = 0; index < count && side.size < levels && price > 0; index++, price += direction * grid) {
        const { lots: some, rank } = orders.at(price, grid, at / lifetime);
        const isSure = price === best || price % WALL_GRID === 0;
        if (rank > taken && !isSure) continue;
        const more = ROUND.find(([part]) => price % (round / part) === 0)?.[1] ?? 1;
        // What stands between two prices doesn't depend on how many levels share it.
        const size = (usual * more * some) / (isSure ? 1 : taken);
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
