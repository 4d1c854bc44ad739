import type { Calendar } from "./calendar";
import type { Asset } from "./listings";
import { hashText, Noise } from "./noise";

const BLOCK = 256;
const PRESENT = Date.UTC(2025, 6, 1) / 86_400_000;

/** The value of one asset at the end of each day. */
export interface Levels {
  /** Logarithm of the value at the end of the day; on a closed day, where the next session opens. */
  at(day: number): number;
  /** How far the value is off its long-term course. */
  deviation(day: number): number;
  /** Usual move of this very day: quiet and wild weeks take turns. */
  move(day: number): number;
}

/**
 * The way from one fixed point to the next, a year of sessions later, is drawn when first asked for; so a day years away costs
 * no more than yesterday, and a value never wanders off however late the program runs.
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
    // The gap over the weekend, then the two hours of Sunday.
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
