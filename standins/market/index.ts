/*
 * Simulates a market and answers with quotes, bars and ticks that are calculated from a seed and a
 * clock. A name leads to a listing, the listing to a price path, and the path gives prices in
 * points, which are divided by a power of ten for the caller. Levels are kept by asset, paths and
 * walls by the listing's own name, so two spellings of a name share one state. A halt replaces the
 * clock's time for one instrument.
 */
import type { Bar, BrokerClock, Clock, Market, MarketQuote } from "../types";
import { isTimeframe, walkBars } from "./bars";
import { type Calendar, createCalendar } from "./calendar";
import { createLevels, type Levels } from "./levels";
import { ASSETS, LISTINGS, type Listing } from "./listings";
import { PricePath } from "./path";
import { Walls } from "./walls";

export interface MarketOptions {
  seed: number;
  clock: Clock;
  /** True if all markets stay open at night, at weekends and on holidays, so that a test can run on any day. */
  alwaysOpen?: boolean;
}

export interface Liquidation {
  /** The side of the position that the exchange closed. */
  side: "long" | "short";
  price: number;
  /** The size in coins. */
  size: number;
  time: number;
}

export interface PriceProcess extends Market {
  /** Finds an instrument by name. "BTCUSDT" and "BTCUSD" return the same instrument. */
  listing(name: string): Listing | undefined;
  path(name: string): PricePath | undefined;
  /** Returns the market's time for this instrument. While its trading is halted, this time stands still. */
  nowOf(name: string): number;
  wallsOf(name: string): Walls;
  /** Liquidations that tests have added to the random ones, by instrument. */
  readonly forced: Map<string, Liquidation[]>;
}

const TICK_MS = 50;

export function createMarket({ seed, clock, alwaysOpen = false }: MarketOptions): PriceProcess {
  const listings = new Map(LISTINGS.map((listing) => [listing.name, listing]));
  const levels = new Map<string, Levels>();
  const paths = new Map<string, PricePath>();
  const halts = new Map<string, number>();
  const walls = new Map<string, Walls>();

  const listing = (name: string) => listings.get(name.toUpperCase().replace(/USDT$/, "USD"));

  // The calendar of whichever instrument asks first is kept with the levels. This does not change
  // the values, because createLevels uses only the session numbers and the weekend rule, and these
  // are equal for all instruments that share an asset or a leader.
  function levelsOf(name: string, calendar: Calendar): Levels {
    const asset = ASSETS.get(name);
    if (!asset) throw new Error(`No asset is called ${name}`);
    let made = levels.get(name);
    if (!made) {
      made = createLevels(name, asset, seed, calendar, asset.follows && levelsOf(asset.follows[0], calendar));
      levels.set(name, made);
    }
    return made;
  }

  function path(name: string): PricePath | undefined {
    const found = listing(name);
    if (!found) return undefined;
    let made = paths.get(found.name);
    if (!made) {
      const calendar = createCalendar(found, alwaysOpen);
      const [base, quote] = found.assets;
      made = new PricePath(
        found,
        [levelsOf(base, calendar), quote ? levelsOf(quote, calendar) : undefined],
        calendar,
        seed,
      );
      paths.set(found.name, made);
    }
    return made;
  }

  const nowOf = (name: string) => halts.get(listing(name)?.name ?? "") ?? clock.now();

  function quote(name: string, at = nowOf(name)): MarketQuote | undefined {
    const found = listing(name);
    const prices = path(name);
    if (!found || !prices) return undefined;
    const points = prices.priceAt(at);
    const scale = 10 ** found.digits;
    const bid = points / scale;
    // EURUSD has 5 digits and a spread of 8 points, so 108400 points give a bid of 1.084 and an
    // ask of 1.08408.
    return { bid, ask: (points + found.spread) / scale, last: bid, time: prices.lastOpen(at) };
  }

  function bars(name: string, timeframe: string, count: number, to?: number, clockOfBroker: BrokerClock = 0): Bar[] {
    const found = listing(name);
    const prices = path(name);
    if (!found || !prices || !isTimeframe(timeframe) || count < 1) return [];
    // A later `to` is cut to this time, so no bar shows the future. In a halt, it is the time at
    // which the halt began.
    const now = nowOf(name);
    const scale = 10 ** found.digits;
    const volumeScale = 10 ** found.volumeDigits;
    const result: Bar[] = [];
    walkBars(
      prices,
      timeframe,
      Math.min(to ?? now, now),
      now,
      clockOfBroker,
      (start, [open, high, low, close, volume]) => {
        result.push([start / 1000, open / scale, high / scale, low / scale, close / scale, volume / volumeScale]);
        // Bars arrive from the newest to the oldest. Returning false ends the walk once there are
        // enough, and the list is then reversed so that the oldest comes first.
        return result.length < count;
      },
    );
    return result.reverse();
  }

  // One timer serves all listeners. It runs only while there are listeners.
  const listeners = new Map<string, Set<(quote: MarketQuote) => void>>();
  const latest = new Map<string, number>();
  let endTimer: (() => void) | undefined;
  function tick() {
    for (const [name, callbacks] of listeners) {
      const now = nowOf(name);
      if (halts.has(name) || !path(name)?.isOpen(now)) continue;
      const news = quote(name, now);
      // The last bid is kept when its listeners leave, so a later listener hears nothing until the
      // bid differs from it.
      if (!news || news.bid === latest.get(name)) continue;
      latest.set(name, news.bid);
      for (const callback of callbacks) callback(news);
    }
  }

  const market: PriceProcess = {
    seed,
    instruments: LISTINGS,
    forced: new Map(),
    wallsOf(name) {
      const [found, prices] = [listing(name), path(name)];
      if (!found || !prices) throw new Error(`No instrument is called ${name}`);
      const known = walls.get(found.name) ?? new Walls(found, prices, seed);
      walls.set(found.name, known);
      return known;
    },
    listing,
    path,
    nowOf,
    quote,
    bars,
    // Without `at`, a halted instrument counts as closed. With `at`, the halt is ignored and the
    // path alone decides. An unknown name gives false.
    isOpen: (name, at) => Boolean((at !== undefined || !halts.has(name)) && path(name)?.isOpen(at ?? clock.now())),
    onTick(name, callback) {
      const found = listing(name);
      if (!found) return () => {};
      const callbacks = listeners.get(found.name) ?? new Set();
      listeners.set(found.name, callbacks);
      // Wrap the callback, because the set would store the same function only once.
      const own = (news: MarketQuote) => callback(news);
      callbacks.add(own);
      endTimer ??= clock.every(TICK_MS, tick);
      return () => {
        callbacks.delete(own);
        // If this function is called twice, its empty set may have been replaced by a new one with
        // other listeners, which must stay.
        if (callbacks.size === 0 && listeners.get(found.name) === callbacks) listeners.delete(found.name);
        if (listeners.size > 0) return;
        endTimer?.();
        endTimer = undefined;
      };
    },
    move(name, by) {
      const found = listing(name);
      // The move is given as a price and passed on in points: 250 for BTCUSD, which has one digit,
      // becomes 2500.
      if (found) path(name)?.shift(nowOf(name), Math.round(by * 10 ** found.digits));
    },
    // A second halt keeps the time of the first. When the halt ends, the instrument's time jumps
    // to the clock's.
    halt(name, halted) {
      const found = listing(name);
      if (!found) return;
      if (!halted) halts.delete(found.name);
      else if (!halts.has(found.name)) halts.set(found.name, clock.now());
    },
  };
  return market;
}
