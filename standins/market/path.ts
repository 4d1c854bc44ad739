import { type Calendar, DAY, HOUR } from "./calendar";
import type { Levels } from "./levels";
import type { Listing } from "./listings";
import { hashText, Noise } from "./noise";
import { type Node, split, top } from "./split";

/** A price change, and the volume traded at the new price. While the market is open, each second has several. */
export interface Step {
  /** The time in ms. */
  time: number;
  price: number;
  volume: number;
}

interface Second {
  start: number;
  open: number;
  steps: readonly Step[];
}

const SECOND = 1000;
const MINUTE = 60 * SECOND;
/** The lengths of the stored bars in ms. Each bar is split into bars of the next smaller length. */
export const SIZES: readonly number[] = [DAY, 4 * HOUR, HOUR, 15 * MINUTE, 5 * MINUTE, MINUTE, 10 * SECOND, SECOND];
const LAST = SIZES.length - 1;
const HOUR_LEVEL = 2;
const MINUTE_LEVEL = 5;
const SLOT = 50;
const SLOTS = SECOND / SLOT;
const STEPS_A_SECOND = { forex: 4, metal: 6, index: 5, share: 4, energy: 4, crypto: 8 };

const EVEN = new Array<number>(10).fill(1);

const sizeOf = (level: number) => SIZES[level] ?? SECOND;

/**
 * Calculates the price of an instrument at any time. Each day's bar comes first and is split into smaller and smaller
 * bars. The parts keep the open, high, low, close and volume of the whole, so all timeframes agree.
 */
export class PricePath {
  private readonly noise: Noise;
  private readonly firstDay: number;
  private readonly shifts: { time: number; points: number }[] = [];
  // Cache the latest second and minute, because callers that follow the price ask for the same time repeatedly.
  private latestSecond: Second = { start: -1, open: 0, steps: [] };
  private latestMinute: { start: number; node: Node | undefined } = { start: -1, node: undefined };

  constructor(
    private readonly listing: Listing,
    private readonly levels: readonly [Levels, Levels?],
    private readonly calendar: Calendar,
    seed: number,
  ) {
    this.noise = new Noise(hashText(listing.name, seed));
    this.firstDay = Date.UTC(listing.sinceYear, 7, 17) / DAY;
  }

  isOpen(at: number): boolean {
    return at >= this.firstDay * DAY && this.calendar.activity(Math.floor(at / HOUR)) > 0;
  }

  /** Returns the last time at or before `at` when the market was open. */
  lastOpen(at: number): number {
    if (this.isOpen(at)) return at;
    let hour = Math.floor(at / HOUR);
    while (this.calendar.activity(hour) === 0) hour--;
    return (hour + 1) * HOUR - 1;
  }

  /**
   * Calls `visit` for each bar of this size, newest first, until `visit` returns false. Starts with the last bar that
   * opens at or before `to`. The bar that contains `now` includes only the prices up to `now`.
   */
  walkBack(size: number, to: number, now: number, visit: (start: number, node: Node) => boolean): void {
    const target = SIZES.indexOf(size);
    const newest = Math.min(to, now);
    const descend = (level: number, start: number, node: Node): boolean => {
      if (level === target) return visit(start, this.seen(level, start, node, now));
      const children = this.split(level, start, node);
      const step = sizeOf(level + 1);
      for (let index = children.length - 1; index >= 0; index--) {
        const child = children[index];
        if (child && start + index * step <= newest && !descend(level + 1, start + index * step, child)) return false;
      }
      return true;
    };
    for (let day = Math.floor(newest / DAY); day >= this.firstDay; day--) {
      const node = this.day(day);
      if (node && !descend(0, day * DAY, node)) return;
    }
  }

  /** Returns the price changes within one second, oldest first. The list is empty while the market is closed. */
  steps(second: number): Step[] {
    const { steps } = this.secondAt(second);
    return steps.map((step) => ({ ...step, price: step.price + this.shiftAt(step.time) }));
  }

  priceAt(at: number): number {
    const time = this.lastOpen(at);
    const { open, steps } = this.secondAt(time);
    let price = open;
    for (const step of steps) if (step.time <= time) price = step.price;
    return price + this.shiftAt(time);
  }

  private secondAt(at: number): Second {
    const start = Math.floor(at / SECOND) * SECOND;
    if (start !== this.latestSecond.start) {
      const node = this.nodeAt(LAST, start);
      this.latestSecond = { start, open: node?.[0] ?? 0, steps: node ? this.stepsOf(start, node) : [] };
    }
    return this.latestSecond;
  }

  /** Raises all prices from this time on by `points`. A negative number lowers them. */
  shift(time: number, points: number): void {
    this.shifts.push({ time, points });
  }

  private shiftAt(at: number): number {
    let sum = 0;
    for (const { time, points } of this.shifts) if (time <= at) sum += points;
    return sum;
  }

  private nodeAt(target: number, at: number): Node | undefined {
    let level = 0;
    let node: Node | undefined;
    const minute = Math.floor(at / MINUTE) * MINUTE;
    if (minute === this.latestMinute.start) {
      level = MINUTE_LEVEL;
      node = this.latestMinute.node;
    } else if (this.isOpen(at)) {
      node = this.day(Math.floor(at / DAY));
    }
    while (node && level < target) {
      const start = Math.floor(at / sizeOf(level)) * sizeOf(level);
      if (level === MINUTE_LEVEL) this.latestMinute = { start: minute, node };
      node = this.split(level, start, node)[Math.floor((at - start) / sizeOf(level + 1))];
      level++;
    }
    return node;
  }

  private day(day: number): Node | undefined {
    let activity = 0;
    let whole = 0;
    for (let hour = 0; hour < 24; hour++) {
      activity += this.calendar.activity(day * 24 + hour);
      whole += this.calendar.activity(4 * 24 + hour); // Day 4 after the epoch is the first Monday, a full trading day.
    }
    if (activity === 0) return undefined;
    const open = this.level(day - 1);
    const close = this.level(day);
    const move = Math.hypot(this.levels[0].move(day), this.levels[1]?.move(day) ?? 0);
    const spread = move * open * Math.sqrt(activity / whole);
    const { noise } = this;
    noise.at(20, day);
    const high = Math.round(top(open, close, spread, noise));
    const low = Math.max(1, Math.round(-top(-open, -close, spread, noise)));
    const busy = (0.4 + (0.6 * (high - low)) / (1.6 * spread)) * Math.exp(0.25 * noise.normal());
    const volume = this.listing.dailyVolume * 10 ** this.listing.volumeDigits * (activity / whole) * busy;
    return [open, high, low, close, Math.round(volume), spread];
  }

  private level(day: number): number {
    const [base, quote] = this.levels;
    return Math.round(Math.exp(base.at(day) - (quote?.at(day) ?? 0)) * 10 ** this.listing.digits);
  }

  /** Splits a bar into bars of the next smaller size. A part is undefined if the market is closed at that time. */
  private split(level: number, start: number, parent: Node): (Node | undefined)[] {
    const step = sizeOf(level + 1);
    const count = sizeOf(level) / step;
    this.noise.at(level, start / sizeOf(level));
    if (level >= HOUR_LEVEL) return split(parent, EVEN.slice(0, count), this.noise);
    const weights: number[] = [];
    for (let index = 0; index < count; index++) {
      let weight = 0;
      const first = Math.floor((start + index * step) / HOUR);
      for (let hour = 0; hour < step / HOUR; hour++) weight += this.calendar.activity(first + hour);
      weights.push(weight);
    }
    const open = split(
      parent,
      weights.filter((weight) => weight > 0),
      this.noise,
    );
    let next = 0;
    return weights.map((weight) => (weight > 0 ? open[next++] : undefined));
  }

  /**
   * Returns the price changes within a second. They include its high and low, so bars built from ticks match the
   * history.
   */
  private stepsOf(start: number, [open, high, low, close, volume]: Node): Step[] {
    const { noise } = this;
    noise.at(LAST, start / SECOND);
    const count = STEPS_A_SECOND[this.listing.kind];
    const prices: number[] = [];
    for (let index = 0; index < count; index++) prices.push(low + Math.round((high - low) * noise.uniform()));
    const highAt = Math.floor(noise.uniform() * (count - 1));
    prices[highAt] = high;
    prices[(highAt + 1 + Math.floor(noise.uniform() * (count - 2))) % (count - 1)] = low;
    if (high === Math.max(open, close) && low === Math.min(open, close) && high - low <= 1) prices.fill(open);
    prices[count - 1] = close;
    const shares = prices.map(() => noise.uniform() ** 4);
    const allShares = shares.reduce((sum, share) => sum + share, 0);
    let shared = 0;
    let given = 0;
    return prices.map((price, index) => {
      shared += shares[index] ?? 0;
      const upTo = index === count - 1 ? volume : Math.round((volume * shared) / allShares);
      // Give each price change its own slot of 50 ms: trade ids are calculated from the slot and must be unique.
      const first = Math.floor((index * SLOTS) / count);
      const next = Math.floor(((index + 1) * SLOTS) / count);
      const slot = first + Math.floor(noise.uniform() * (next - first));
      const step = { time: start + slot * SLOT, price, volume: upTo - given };
      given = upTo;
      return step;
    });
  }

  /** Returns the bar as it looks at `now`, including all price shifts by tests up to then. */
  private seen(level: number, start: number, node: Node, now: number): Node {
    const end = Math.min(start + sizeOf(level) - 1, now);
    let from = start;
    let whole: Node | undefined;
    for (const { time } of this.shifts) {
      if (time <= start || time > end) continue;
      whole = join(whole, this.part(level, start, node, from, time - 1), this.shiftAt(from));
      from = time;
    }
    return (
      join(whole, this.part(level, start, node, from, end), this.shiftAt(from)) ?? [
        node[0],
        node[0],
        node[0],
        node[0],
        0,
        0,
      ]
    );
  }

  private part(level: number, start: number, node: Node, from: number, to: number): Node | undefined {
    const size = sizeOf(level);
    if (from <= start && start + size - 1 <= to) return node;
    let whole: Node | undefined;
    if (level === LAST) {
      let before = node[0];
      for (const { time, price, volume } of this.stepsOf(start, node)) {
        if (time > to) break;
        if (time >= from)
          whole = join(whole, [before, Math.max(before, price), Math.min(before, price), price, volume, 0]);
        before = price;
      }
      return whole ?? [before, before, before, before, 0, 0];
    }
    const step = sizeOf(level + 1);
    for (const [index, child] of this.split(level, start, node).entries()) {
      const begin = start + index * step;
      if (child && begin <= to && begin + step > from)
        whole = join(whole, this.part(level + 1, begin, child, from, to));
    }
    return whole;
  }
}

/** Joins two consecutive bars into one. `shift` is added to the prices of the second bar. */
function join(first: Node | undefined, second: Node | undefined, shift = 0): Node | undefined {
  if (!second) return first;
  const [open, high, low, close, volume] = second;
  if (!first) return shift ? [open + shift, high + shift, low + shift, close + shift, volume, 0] : second;
  return [
    first[0],
    Math.max(first[1], high + shift),
    Math.min(first[2], low + shift),
    close + shift,
    first[4] + volume,
    0,
  ];
}
