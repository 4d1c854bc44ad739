import { type Box, boxesMeet } from "../../ui/box";

/**
 * The order in which texts are placed. If two texts would overlap, the one with the earlier rank stays. First come the
 * user's positions and orders, then the user's drawings, then what the terminal has found, and last the AI's texts.
 */
export const TEXT_RANKS = [
  "own",
  "drawn",
  /** Calculated prices of a position, such as its break-even. */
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

/** The size of a pane, and everything on it that texts should not cover. */
export interface Ground {
  width: number;
  height: number;
  /** The places of buttons and other controls on the chart. */
  controls: readonly Box[];
  /**
   * Returns true if the box contains a candle or the line of the newest price, which would make a text hard to read.
   */
  hasCandle(box: Box): boolean;
  hasNewestCandle(box: Box): boolean;
}

export interface TextLook {
  font: string;
  colour: string;
  opacity?: number;
  /** The text's own background. Default: the colour behind the candles. */
  plate?: { colour: string; opacity?: number; border?: string };
}

export interface PlacedText {
  text: string;
  look: TextLook;
  box: Box;
}

const ALWAYS_KEPT: readonly TextRank[] = ["own", "drawn"];

/**
 * Finds places for all texts of a pane while the chart is drawn. A text can only get a place that no earlier text has
 * taken, so write the most important texts first.
 */
export class TextRoom {
  readonly texts: PlacedText[] = [];
  /** The rank of the texts that are being written now. The most important ranks may cover the newest candle. */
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

  /** Reserves the first place that is free, and returns it. Returns null if none is free. */
  take(places: readonly Box[]): Box | null {
    const box = places.find((place) => this.isFree(place));
    if (box) this._taken.push(box);
    return box ?? null;
  }

  /** Reserves a place even if it isn't free. */
  claim(box: Box): void {
    this._taken.push(box);
  }

  /** Writes the text in the first free place, and returns that place. If none is free, the text is left out. */
  write(text: string, look: TextLook, places: readonly Box[]): Box | null {
    const box = this.take(places);
    if (box) this.texts.push({ text, look, box });
    return box;
  }

  /**
   * Returns possible places for a box: first the place that it has now, then the places directly above or below
   * reserved places, nearest first.
   */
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

  /**
   * Returns possible places for a box: first the place that it has now, then the places directly to the right of
   * reserved places.
   */
  rightwards(box: Box, gap: number): Box[] {
    const width = box.right - box.left;
    const lefts = this._taken
      .filter((other) => other.right > box.left && box.top < other.bottom && other.top < box.bottom)
      .map((other) => other.right + gap);
    return [box.left, ...lefts.sort((a, b) => a - b)].map((left) => ({ ...box, left, right: left + width }));
  }
}
