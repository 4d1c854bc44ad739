import type { Liquidation, PriceProcess } from ".";
import { hashText, Noise } from "./noise";
import type { PricePath, Step } from "./path";

export interface Trade {
  /** Calculated from the trade's time, so newer trades have larger ids. */
  id: number;
  price: number;
  size: number;
  side: "buy" | "sell";
  time: number;
}

const SLOT = 50;
const MINUTE = 60_000;

interface SidedStep extends Step {
  side: "buy" | "sell";
}

/**
 * Returns the price changes of a second with their sides: a buy if the price rose, a sell if it fell. If the price
 * didn't change, the side is arbitrary.
 */
function sidedSteps(path: PricePath, second: number): SidedStep[] {
  let before = 0;
  return path.steps(second).map((step) => {
    const rises = before === 0 || step.price === before ? step.time % 100 === 0 : step.price > before;
    before = step.price;
    return { ...step, side: rises ? "buy" : "sell" };
  });
}

/** Returns the last price change at or before `at`. Its `price` is the price at the time `at`. */
export function lastStep(market: PriceProcess, name: string, at: number): SidedStep | undefined {
  const path = market.path(name);
  if (!path) return undefined;
  const open = path.lastOpen(at);
  for (let second = Math.floor(open / 1000) * 1000; second > open - 3000; second -= 1000) {
    const step = sidedSteps(path, second).findLast(({ time }) => time <= open);
    // Use the price at `open` instead of the step's price, because a test may have shifted the price since the step.
    if (step) return { ...step, price: path.priceAt(open) };
  }
  return undefined;
}

/**
 * Returns the trades in a time range, oldest first. The sizes of all trades during a candle add up to the candle's
 * volume.
 */
export function tradesBetween(market: PriceProcess, name: string, from: number, to: number): Trade[] {
  const listing = market.listing(name);
  const path = market.path(name);
  if (!listing || !path) return [];
  const trades: Trade[] = [];
  for (let second = Math.floor(from / 1000) * 1000; second <= to; second += 1000) {
    for (const { time, price, volume, side } of sidedSteps(path, second)) {
      if (volume === 0 || time < from || time > to) continue;
      trades.push({
        id: time / SLOT,
        price: price / 10 ** listing.digits,
        size: volume / 10 ** listing.volumeDigits,
        side,
        time,
      });
    }
  }
  return trades;
}

/** Returns the newest trades in a time range, newest first. */
export function newestTrades(market: PriceProcess, name: string, limit: number, from: number, to: number): Trade[] {
  const trades: Trade[] = [];
  let end = Math.min(to, market.nowOf(name));
  while (trades.length < limit && end >= from) {
    const start = Math.max(from, Math.floor(end / 10_000) * 10_000);
    trades.push(...tradesBetween(market, name, start, end).reverse());
    end = start - 1;
  }
  return trades.slice(0, limit);
}

/**
 * Returns the liquidations in a time range. Minutes with more volume have more liquidations, mostly of positions on the
 * losing side.
 */
export function liquidationsBetween(market: PriceProcess, name: string, from: number, to: number): Liquidation[] {
  const listing = market.listing(name);
  if (listing?.kind !== "crypto") return [];
  const noise = new Noise(hashText(listing.name, market.seed));
  const usual = listing.dailyVolume / 1440;
  const count = Math.floor(to / MINUTE) - Math.floor(from / MINUTE) + 2;
  const found: Liquidation[] = [];
  // Calculate the liquidations of each minute from the direction and volume of the minute before. The values of the
  // current minute still change, and would change liquidations that were already reported.
  let fell = false;
  let volume = 0;
  for (const [start, open, , , close, traded] of market.bars(name, "M1", count, to)) {
    noise.at(30, start / 60);
    const events = Math.floor(Math.min(4, volume / usual) * 1.6 * noise.uniform() + 0.7 * noise.uniform());
    for (let index = 0; index < events; index++) {
      const time = start * 1000 + Math.floor(noise.uniform() * MINUTE);
      const side = noise.uniform() < (fell ? 0.85 : 0.15) ? "long" : "short";
      const price = open * (1 + (side === "long" ? -0.0006 : 0.0006) * noise.uniform());
      const size = (usual * 0.002) / noise.uniform() ** 0.7;
      if (time < from || time > to) continue;
      found.push({
        side,
        price: Number(price.toFixed(listing.digits)),
        size: Number(size.toFixed(listing.volumeDigits)),
        time,
      });
    }
    fell = close < open;
    volume = traded;
  }
  found.push(...(market.forced.get(listing.name) ?? []).filter(({ time }) => time >= from && time <= to));
  return found.sort((first, second) => first.time - second.time);
}

/** Adds many liquidations within the next second, each at a slightly worse price. */
export function liquidate(
  market: PriceProcess,
  name: string,
  { side, size, count = 20 }: Pick<Liquidation, "side" | "size"> & { count?: number },
): void {
  const listing = market.listing(name);
  if (!listing) return;
  const [now, price] = [market.nowOf(name), market.quote(name)?.last ?? 0];
  const events = Array.from({ length: count }, (_, index) => ({
    side,
    price: Number((price * (1 + (side === "long" ? -0.0001 : 0.0001) * index)).toFixed(listing.digits)),
    size,
    time: now + 1 + Math.floor((index * 1000) / count),
  }));
  market.forced.set(listing.name, [...(market.forced.get(listing.name) ?? []), ...events]);
}
