import type { PriceProcess } from ".";
import { hashText, Noise } from "./noise";
import { lastStep } from "./tape";
import { WALL_GRID } from "./walls";

/** The order sizes by price, with the best price first. */
export interface Book {
  bids: Map<number, number>;
  asks: Map<number, number>;
}

/**
 * The levels of each side, beginning at the best price. Levels further away are at rounder prices and change less
 * often.
 * [distance between prices in ticks, number of prices, lifetime of an order in ms]
 */
const BANDS = [
  [1, 200, 900],
  [10, 200, 6000],
  [50, 800, 40_000],
  [200, 1000, 150_000],
] as const;
/** It is decided at random whether a price has orders. Each decision holds for this many lifetimes of an order. */
const STAY = 50;
/**
 * Sets which share of the prices near the best price has orders: this number, divided by the square root of the price
 * in ticks. For example, the share is 35 % if the price is a million ticks.
 */
const TAKEN = 350;

/**
 * Traders prefer round prices, so the orders at these prices are larger. For example, if Bitcoin costs 95,000 dollars,
 * [1, 14] means that orders at multiples of 1000 / 1 dollars have 14 times the usual size, and [2, 6] that orders at
 * multiples of 1000 / 2 dollars have 6 times the usual size.
 */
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
  /** A random number from 0 to 1. The smaller it is, the more exchanges have orders at this price. */
  rank: number;
}

/** Calculates the order size at each price. Caches the results, because the book is read ten times a second. */
class Orders {
  private readonly noise: Noise;
  private readonly known = new Map<number, Order>();

  constructor(seed: number) {
    this.noise = new Noise(seed);
  }

  /**
   * Returns the orders at a price. `age` is the current time divided by the lifetime of an order, so the orders are
   * replaced each time that `age` has grown by 1.
   */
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
 * Returns the order book at a certain time. The best prices always fit the last trade, and large orders (see `Walls`)
 * keep their price while the market moves. `share` is the exchange's part of the whole market's volume.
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
        // If fewer prices have orders, make the orders larger, so that a price range keeps its total size.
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
