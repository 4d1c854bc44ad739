import type { Calendar } from "./calendar";
import type { Asset } from "./listings";
import { hashText, Noise } from "./noise";

const BLOCK = 256;
const PRESENT = Date.UTC(2025, 6, 1) / 86_400_000;

/** The value of one asset at the end of each day. */
export interface Levels {
  /**
   * The logarithm of the value at the end of the day. On a closed day, the logarithm of the value at which the next
   * session opens.
   */
  at(day: number): number;
  /** How far the value is above or below its long-term trend, as a logarithm. */
  deviation(day: number): number;
  /** The usual price move on this day, as a share of the value. Some weeks are quieter than others. */
  move(day: number): number;
}

/**
 * Creates the random daily values of an asset. Every 256 trading days, there is a fixed value near the long-term trend.
 * All days between two fixed values are calculated together, when the value of any of these days is first needed. So
 * the calculation never has to begin in the distant past.
 */
export function createLevels(
  name: string,
  asset: Asset,
  seed: number,
  calendar: Calendar,
  leader: Levels | undefined,
): Levels {
  const noise = new Noise(hashText(name, seed));
  const strength = leader ? (asset.follows?.[1] ?? 0) : 0;
  const ownMove = leader ? asset.move * 0.6 : asset.move;
  const blocks = new Map<number, Float64Array>();
  const swing = (session: number) => Math.exp(0.35 * noise.curve(3, session / 11));
  const anchor = (block: number) => noise.at(0, block).normal() * ownMove * 6;

  function block(index: number): Float64Array {
    const known = blocks.get(index);
    if (known) return known;
    const values = new Float64Array(BLOCK);
    const start = anchor(index);
    let sum = 0;
    for (let step = 0; step < BLOCK; step++) {
      const session = index * BLOCK + step;
      const wild = swing(session);
      const trend = 0.1 * noise.curve(4, session / 24);
      sum += (noise.at(1, session).normal() * wild + trend) * ownMove;
      values[step] = sum;
    }
    const drift = (anchor(index + 1) - start - sum) / BLOCK;
    for (let step = 0; step < BLOCK; step++) values[step] = (values[step] ?? 0) + start + drift * (step + 1);
    blocks.set(index, values);
    return values;
  }

  function own(day: number): number {
    const session = calendar.session(day);
    const index = Math.floor(session / BLOCK);
    const value = block(index)[session - index * BLOCK] ?? 0;
    if (!calendar.restsAtWeekends) return value;
    const weekday = (((day + 3) % 7) + 7) % 7;
    if (weekday < 5) return value;
    // Add the price gap over the weekend, and for Sunday also the move of its two trading hours.
    const gap = noise.at(5, day - weekday).normal() * 0.2 * ownMove;
    return value + gap + (weekday === 6 ? noise.at(6, day).normal() * 0.15 * ownMove : 0);
  }

  const growth = (day: number) => (asset.growth * Math.min(0, day - PRESENT)) / 365;
  const deviation = (day: number) => own(day) + strength * (leader?.deviation(day) ?? 0);
  return {
    at: (day) => Math.log(asset.value) + growth(day) + deviation(day),
    deviation,
    move: (day) => asset.move * swing(calendar.session(day)),
  };
}
