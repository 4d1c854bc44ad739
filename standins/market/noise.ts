/**
 * Random numbers that depend only on the seed and on what is passed to `at`, for example a time. So the numbers for any
 * time can be calculated without those for earlier times.
 */
export class Noise {
  private state = 0;

  constructor(private readonly seed: number) {}

  /** Starts the sequence of random numbers for this kind and index. It is the same sequence each time. */
  at(kind: number, index: number): this {
    this.state = scramble(scramble(this.seed ^ Math.imul(kind + 1, 0x9e3779b1)) ^ (index >>> 0)) ^ (index / 2 ** 32);
    return this;
  }

  /** Returns a random number between 0 and 1, never exactly 0 or 1. */
  uniform(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    return (scramble(this.state) + 0.5) / 2 ** 32;
  }

  /**
   * Returns a random number that is roughly normally distributed. The sum of four numbers is faster than the exact
   * formula.
   */
  normal(): number {
    return (this.uniform() + this.uniform() + this.uniform() + this.uniform() - 2) * Math.sqrt(3);
  }

  /** Returns the value at `x` of a smooth curve, which has a random value at each whole number. */
  curve(kind: number, x: number): number {
    const left = Math.floor(x);
    const part = x - left;
    const ease = part * part * (3 - 2 * part);
    return this.at(kind, left).normal() * (1 - ease) + this.at(kind, left + 1).normal() * ease;
  }
}

export function hashText(text: string, seed: number): number {
  let hash = seed;
  for (let index = 0; index < text.length; index++) hash = scramble(hash ^ text.charCodeAt(index));
  return hash;
}

function scramble(value: number): number {
  let mixed = value | 0;
  mixed = Math.imul(mixed ^ (mixed >>> 16), 0x21f0aaad);
  mixed = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97);
  return (mixed ^ (mixed >>> 15)) >>> 0;
}
