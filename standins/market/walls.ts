import type { Listing } from "./listings";
import { hashText, Noise } from "./noise";
import type { PricePath } from "./path";

/** A very large order that stays in the order book for some time. */
export interface Wall {
  side: "bid" | "ask";
  price: number;
  /** The size in coins in the whole market. Each exchange shows its share. */
  size: number;
  /** The start and end of the order, in ms. */
  from: number;
  until: number;
  /** How the order ends. "eaten": shrinks during the last third of its lifetime. "pulled": disappears suddenly. */
  end: "eaten" | "pulled";
}

const SPELL = 10 * 60_000;
const WALLS_A_SPELL = 3;
/** The distance between the prices of walls, in ticks. The order book always has a level at these prices. */
export const WALL_GRID = 200;
const KEPT_SPELLS = 2000;

/** The very large orders of one instrument: random ones and those that tests place. */
export class Walls {
  private readonly placed: Wall[] = [];
  private readonly spells = new Map<number, Wall[]>();

  constructor(
    private readonly listing: Listing,
    private readonly prices: PricePath,
    private readonly seed: number,
  ) {}

  place(wall: Wall): void {
    const grid = WALL_GRID / 10 ** this.listing.digits;
    const price = Number((Math.round(wall.price / grid) * grid).toFixed(this.listing.digits));
    this.placed.push({ ...wall, price });
  }

  /** Removes all orders that tests have placed. */
  pull(at: number): void {
    for (const wall of this.placed) wall.until = Math.min(wall.until, at);
  }

  /** Returns the orders at a certain time, as [side, price, size]. */
  at(at: number): [side: Wall["side"], price: number, size: number][] {
    const spell = Math.floor(at / SPELL);
    const walls = [...this.placed, ...this.spell(spell - 1), ...this.spell(spell)];
    return walls
      .filter(({ from, until }) => from <= at && at < until)
      .map(({ side, price, size, from, until, end }) => {
        const left = (3 * (until - at)) / (until - from);
        return [side, price, end === "eaten" ? size * Math.min(1, left) : size];
      });
  }

  private spell(index: number): Wall[] {
    let walls = this.spells.get(index);
    if (!walls) {
      if (this.spells.size > KEPT_SPELLS) this.spells.clear();
      walls = this.make(index * SPELL);
      this.spells.set(index, walls);
    }
    return walls;
  }

  private make(start: number): Wall[] {
    const { listing, prices, seed } = this;
    const noise = new Noise(hashText(listing.name, seed)).at(50, start / SPELL);
    const price = prices.priceAt(start) / WALL_GRID;
    return Array.from({ length: WALLS_A_SPELL }, () => {
      const side = noise.uniform() < 0.5 ? "bid" : "ask";
      const distance = (side === "bid" ? -1 : 1) * price * (0.001 + 0.012 * noise.uniform());
      const from = start + Math.floor(noise.uniform() * SPELL);
      return {
        side,
        price: (Math.round(price + distance) * WALL_GRID) / 10 ** listing.digits,
        size: listing.dailyVolume * 0.001 * (1 + 2 * noise.uniform()),
        from,
        until: from + Math.floor(SPELL * (0.2 + 0.8 * noise.uniform())),
        end: noise.uniform() < 0.5 ? "eaten" : "pulled",
      };
    });
  }
}
