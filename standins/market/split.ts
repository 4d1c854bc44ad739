import type { Noise } from "./noise";

/**
 * A bar. Prices and volume are whole numbers in the smallest unit, so sums are exact. `unrest` is the usual price move
 * during the bar.
 */
export type Node = readonly [open: number, high: number, low: number, close: number, volume: number, unrest: number];

/**
 * Splits a bar into smaller consecutive bars, which together have its open, high, low, close and volume. The weights
 * say how active trading is in each part.
 */
export function split(parent: Node, weights: readonly number[], noise: Noise): Node[] {
  const [open, high, low, close, volume, restless] = parent;
  const count = weights.length;
  if (count === 1) return [parent];
  let total = 0;
  for (const weight of weights) total += weight;
  const unrest = restless / Math.sqrt(total);
  const walk = wander(open, close, weights, total, unrest, noise);
  bend(walk, low + 0.5 * unrest, high - 0.5 * unrest);
  for (let index = 1; index < count; index++) walk[index] = fold(Math.round(walk[index] ?? 0), low, high);

  const highs: number[] = [];
  const lows: number[] = [];
  const shares: number[] = [];
  let [highest, lowest, allShares] = [0, 0, 0];
  for (let index = 0; index < count; index++) {
    const weight = weights[index] ?? 1;
    const before = walk[index] ?? 0;
    const after = walk[index + 1] ?? 0;
    const own = unrest * Math.sqrt(weight);
    const up = partHigh(high, Math.max(before, after), top(before, after, own, noise), own, noise);
    const down = -partHigh(-low, Math.max(-before, -after), top(-before, -after, own, noise), own, noise);
    highs.push(up);
    lows.push(down);
    if (up > (highs[highest] ?? 0)) highest = index;
    if (down < (lows[lowest] ?? 0)) lowest = index;
    // Parts with larger price moves get more volume.
    const share = weight * (0.4 + (up - down) / own) * (0.4 + noise.uniform());
    shares.push(share);
    allShares += share;
  }
  highs[highest] = high;
  lows[lowest] = low;

  let shared = 0;
  let given = 0;
  return weights.map((weight, index) => {
    shared += shares[index] ?? 0;
    const upTo = index === count - 1 ? volume : Math.round((volume * shared) / allShares);
    const own = unrest * Math.sqrt(weight) * Math.exp(0.12 * noise.normal());
    const child: Node = [
      walk[index] ?? 0,
      highs[index] ?? 0,
      lows[index] ?? 0,
      walk[index + 1] ?? 0,
      upTo - given,
      own,
    ];
    given = upTo;
    return child;
  });
}

/**
 * Returns a random walk from `open` to `close`: the open of each smaller bar, and at the end the close of the last one.
 */
function wander(
  open: number,
  close: number,
  weights: readonly number[],
  total: number,
  unrest: number,
  noise: Noise,
): number[] {
  const walk = [open];
  let sum = 0;
  for (const weight of weights) {
    sum += noise.normal() * unrest * Math.sqrt(weight);
    walk.push(open + sum);
  }
  const drift = (close - open - sum) / total;
  let passed = 0;
  for (let index = 1; index < walk.length; index++) {
    passed += weights[index - 1] ?? 0;
    walk[index] = (walk[index] ?? 0) + drift * passed;
  }
  walk[walk.length - 1] = close;
  return walk;
}

/**
 * Returns the high of one of the smaller bars. If possible, it is below `high`, the high of the whole bar. Otherwise
 * many smaller bars would have exactly the same high, and charts would show flat tops.
 */
function partHigh(high: number, least: number, reached: number, unrest: number, noise: Noise): number {
  return Math.round(reached < high ? reached : Math.max(least, high - 0.6 * unrest * noise.uniform()));
}

/** Returns the highest price that a random walk between two prices reaches. */
export function top(from: number, to: number, spread: number, noise: Noise): number {
  const move = to - from;
  return from + (move + Math.sqrt(move * move - 2 * spread * spread * Math.log(noise.uniform()))) / 2;
}

/**
 * Stretches a list of prices that doesn't reach the limits of its range. Its highest and lowest points move to these
 * limits, and the points between them follow in proportion. So the limits are reached gradually, not by a single spike.
 * The first and the last point don't move.
 */
function bend(walk: number[], lower: number, upper: number): void {
  const last = walk.length - 1;
  if (last < 3) return;
  const at = (index: number) => walk[index] ?? 0;
  let peak = 1;
  for (let index = 2; index < last; index++) if (at(index) > at(peak)) peak = index;
  let trough = peak === 1 ? 2 : 1;
  for (let index = 1; index < last; index++) if (index !== peak && at(index) < at(trough)) trough = index;
  const up = Math.max(0, upper - at(peak));
  const down = Math.min(0, lower - at(trough));
  const [first, firstMove, second, secondMove] = peak < trough ? [peak, up, trough, down] : [trough, down, peak, up];
  for (let index = 1; index < last; index++) {
    let move: number;
    if (index <= first) move = (firstMove * index) / first;
    else if (index <= second) move = firstMove + ((secondMove - firstMove) * (index - first)) / (second - first);
    else move = (secondMove * (last - index)) / (last - second);
    walk[index] = at(index) + move;
  }
}

/** Mirrors a price outside the range back into the range. */
function fold(price: number, low: number, high: number): number {
  if (price > high) return Math.max(low, 2 * high - price);
  if (price < low) return Math.min(high, 2 * low - price);
  return price;
}
