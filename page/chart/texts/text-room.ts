import { type Box, boxesMeet } from "../../ui/box";

/**
 * Whose texts stay where two would touch: first the trader's positions and orders, then what he drew himself, then what
 * the terminal found, the AI's last.
 */
export const TEXT_RANKS = [
  "own",
  "drawn",
  /** Belongs to a position, but is only reckoned, such as its break-even. */
  "reckoned",
  "indicators",
  "zones",
  "positions",
  "profiles",
  "trades",
  "patterns",
  "ai",
] as const;
export type TextRank = (typeof TEXT_RANKS)[number];

/** What lies below the texts of a pane. */
export interface Ground {
  width: number;
  height: number;
  /** Buttons and choices over the chart. */
  controls: readonly Box[];
  /** A candle, or the line of the newest price, which would cross a text out. */
  hasCandle(box: Box): boolean;
  hasNewestCandle(box: Box): boolean;
}

export interface TextLook {
  font: string;
  colour: string;
  opacity?: number;
  /** A box around it. Without one it lies on the colour of the chart. */
  plate?: { colour: string; opacity?: number; border?: string };
}

export interface PlacedText {
  text: string;
  look: TextLook;
  box: Box;
}

const ALWAYS_KEPT: readonly TextRank[] = ["own", "drawn"];

/** The room for the texts of one pane in one drawing. Who comes first has the choice. */
export class TextRoom {
  readonly texts: PlacedText[] = [];
  /** Whose turn it is. */
  rank: TextRank = TEXT_RANKS[0];
  private readonly _taken: Box[];

  constructor(readonly ground: Ground) {
    this._taken = [...ground.controls];
  }

  isFree(box: Box): boolean {
    const { width, height } = this.ground;
    if (box.left < 0 || box.right > width || box.top < 0 || box.bottom > height) return false;
    if (this._taken.some((other) => boxesMeet(box, other))) return false;
    return ALWAYS_KEPT.includes(this.rank) || !this.ground.hasNewestCandle(box);
  }

  /** Answers the first of the places that is free, and keeps it. */
  take(places: readonly Box[]): Box | null {
    const box = places.find((place) => this.isFree(place));
    if (box) this._taken.push(box);
    return box ?? null;
  }

  /** For what stands there whatever else does. */
  claim(box: Box): void {
    this._taken.push(box);
  }

  /** Has the text written in the first free place; where none is, it is left out. */
  write(text: string, look: TextLook, places: readonly Box[]): Box | null {
    const box = this.take(places);
    if (box) this.texts.push({ text, look, box });
    return box;
  }

  /** The box, and where it would stand next to what is in its way: above or below that, the nearest first. */
  aboveOrBelow(box: Box, gap: number, reach = Number.POSITIVE_INFINITY): Box[] {
    const height = box.bottom - box.top;
    const tops = this._taken
      .filter((other) => box.left < other.right && other.left < box.right)
      .flatMap((other) => [other.bottom + gap, other.top - gap - height]);
    const distance = (top: number) => Math.abs(top - box.top);
    const near = tops.filter((top) => distance(top) <= reach).sort((a, b) => distance(a) - distance(b));
    return [box.top, ...near].map((top) => ({
      ...box,
      top,
      bottom: top + height,
    }));
  }

  /** The same to the right of what is in its way. */
  rightwards(box: Box, gap: number): Box[] {
    const width = box.right - box.left;
    const lefts = this._taken
      .filter((other) => other.right > box.left && box.top < other.bottom && other.top < box.bottom)
      .map((other) => other.right + gap);
    return [box.left, ...lefts.sort((a, b) => a - b)].map((left) => ({ ...box, left, right: left + width }));
  }
}
