/** The prices that are shown, and the height that they are spread over. */
export interface PriceAxis {
  lo: number;
  hi: number;
  /** px from the top of the area to its highest price. */
  top: number;
  height: number;
}

export type PriceSpan = Pick<PriceAxis, "lo" | "hi">;

const MARGIN = 0.03;
const LEAST_STEPS = 8;
const ZOOM = 1.2;

export const yOf = ({ lo, hi, top, height }: PriceAxis, price: number): number =>
  top + ((hi - price) / (hi - lo)) * height;

export const priceAt = ({ lo, hi, top, height }: PriceAxis, y: number): number => hi - ((y - top) / height) * (hi - lo);

/** From the lowest to the highest price of all profiles, with a little room; null without any. */
export function spanOf(profiles: readonly { tief: number; hoch: number }[]): PriceSpan | null {
  if (profiles.length === 0) return null;
  const lo = Math.min(...profiles.map(({ tief }) => tief));
  const hi = Math.max(...profiles.map(({ hoch }) => hoch));
  const room = (hi - lo) * MARGIN || 1;
  return { lo: lo - room, hi: hi + room };
}

/** The price stays where it is. Null when there would be too little left to see. */
export function zoomAround({ lo, hi }: PriceSpan, price: number, direction: "in" | "out", step: number) {
  const factor = direction === "out" ? ZOOM : 1 / ZOOM;
  const span = { lo: price - (price - lo) * factor, hi: price + (hi - price) * factor };
  return span.hi - span.lo < LEAST_STEPS * step ? null : span;
}

export const moveBy = ({ lo, hi }: PriceSpan, by: number): PriceSpan => ({ lo: lo + by, hi: hi + by });

/** Without the last digits that computing with fractions adds. */
export const snapToStep = (price: number, step: number): number =>
  Number((Math.round(price / step) * step).toPrecision(12));

const MOST_LINES = 8;
/** With rounding there are up to 1.75 times as many lines, each with a label of 14 px. */
const LINE_ROOM = 24;

/** About eight lines, at round prices; fewer where their labels would cover each other. */
export function niceGridStep(span: number, height: number): number {
  const rough = span / Math.min(MOST_LINES, height / LINE_ROOM);
  const power = 10 ** Math.floor(Math.log10(rough));
  const mantissa = rough / power;
  return power * (mantissa < 1.5 ? 1 : mantissa < 3.5 ? 2 : mantissa < 7.5 ? 5 : 10);
}
