/** The visible price range, and its position on the canvas. */
export interface PriceAxis {
  lo: number;
  hi: number;
  /** The distance from the top of the canvas to the highest price, in px. */
  top: number;
  height: number;
}

export type PriceSpan = Pick<PriceAxis, "lo" | "hi">;

const MARGIN = 0.03;
const LEAST_STEPS = 8;

export const yOf = ({ lo, hi, top, height }: PriceAxis, price: number): number =>
  top + ((hi - price) / (hi - lo)) * height;

export const priceAt = ({ lo, hi, top, height }: PriceAxis, y: number): number => hi - ((y - top) / height) * (hi - lo);

/** Returns the range from the lowest to the highest price of all profiles, with a margin. Null without any profiles. */
export function spanOf(profiles: readonly { tief: number; hoch: number }[]): PriceSpan | null {
  if (profiles.length === 0) return null;
  const lo = Math.min(...profiles.map(({ tief }) => tief));
  const hi = Math.max(...profiles.map(({ hoch }) => hoch));
  const room = (hi - lo) * MARGIN || 1;
  return { lo: lo - room, hi: hi + room };
}

/**
 * Zooms the price range. `price` stays at the same height on the screen. Returns null if the range would become too
 * small.
 */
export function zoomAround({ lo, hi }: PriceSpan, price: number, factor: number, step: number) {
  const span = { lo: price - (price - lo) * factor, hi: price + (hi - price) * factor };
  return span.hi - span.lo < LEAST_STEPS * step ? null : span;
}

export const moveBy = ({ lo, hi }: PriceSpan, by: number): PriceSpan => ({ lo: lo + by, hi: hi + by });

/** Rounds a price to the nearest step, without rounding errors in the last digits. */
export const snapToStep = (price: number, step: number): number =>
  Number((Math.round(price / step) * step).toPrecision(12));

const MOST_LINES = 8;
/**
 * The planned space between two grid lines, in px. Rounding their price difference can reduce the space to 14 px, the
 * height of a label.
 */
const LINE_ROOM = 24;

/**
 * Returns a round price difference between two grid lines, for about eight lines, or for fewer lines if their labels
 * would overlap.
 */
export function niceGridStep(span: number, height: number): number {
  const rough = span / Math.min(MOST_LINES, height / LINE_ROOM);
  const power = 10 ** Math.floor(Math.log10(rough));
  const mantissa = rough / power;
  return power * (mantissa < 1.5 ? 1 : mantissa < 3.5 ? 2 : mantissa < 7.5 ? 5 : 10);
}
