import { formatPrice } from "../../ui";
import type { ThemeLook } from "../canvas/theme-look";
import type { OrderflowUnit } from "../source/orderflow-store";
import { formatVolume } from "../source/volume-format";
import type { LadderSide } from "./ladder-side";
import type { LadderWindow } from "./ladder-window";

export interface LadderPicture {
  asks: LadderSide;
  bids: LadderSide;
  /** The size of one step, as a price difference. */
  step: number;
  /** The difference between the best ask and the best bid, before these are rounded to steps. */
  spread: number | null;
  mid: number | null;
  window: LadderWindow;
  rowHeight: number;
  digits: number;
  unit: OrderflowUnit;
  words: { spread: string; mid: string };
  /** The current time, by the same clock as `grownAt` in `asks` and `bids`. */
  now: number;
}

const SPREAD_EXTRA_PX = 4;
const TOTAL_PX = 2;
const TEXT_GAP = 8;
const LEAST_BAR = 0.0075;
const FLASH_MS = 300;
/** In the light theme, flashes are dark and easier to see, so their opacity is lower. */
const FLASH_OPACITY = { dark: 0.22, light: 0.1 };
/** The font size for each row height, at the normal text size. */
const FONT_PX: Readonly<Record<number, number>> = { 16: 10, 20: 11, 26: 13 };

/** Paints the ladder. Returns true while a level still flashes, because the ladder must then be painted again soon. */
export function paintLadder(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  picture: LadderPicture,
  look: ThemeLook,
): boolean {
  const { asks, bids, step, window, rowHeight, digits, unit, now } = picture;
  const askCount = asks.buckets.count;
  const first = Math.floor(window.first);
  const end = Math.min(askCount + 1 + bids.buckets.count, Math.ceil(window.first + window.visible));
  const largest = largestIn(picture, first, end);
  const size = Math.min(rowHeight - 4, Math.max(9, (FONT_PX[rowHeight] ?? 11) * look.textScale));
  const fonts = [`${size}px ${look.font}`, `600 ${size}px ${look.font}`] as const;

  context.font = fonts[1];
  const best = ((asks.buckets.at[0] ?? 0) + 1) * step;
  const priceWidth = Math.ceil(context.measureText(formatPrice(best, digits)).width) + 2 * TEXT_GAP;
  const cell = Math.floor((width - priceWidth) / 2);
  const rowsHeight = Math.min(window.visible, askCount + 1 + bids.buckets.count) * rowHeight + SPREAD_EXTRA_PX;
  const top = Math.max(0, Math.floor((height - rowsHeight) / 2));
  let y = top - (window.first - first) * rowHeight;
  let isFlashing = false;

  context.save();
  context.beginPath();
  context.rect(0, top, width, rowsHeight);
  context.clip();
  context.textBaseline = "middle";
  for (let row = first; row < end; row++, y += rowHeight) {
    if (row === askCount) {
      paintSpread(context, width, y, picture, look, fonts);
      y += SPREAD_EXTRA_PX;
      continue;
    }
    const isAsk = row < askCount;
    const { at, volume, total, grownAt } = (isAsk ? asks : bids).buckets;
    const index = isAsk ? askCount - 1 - row : row - askCount - 1;
    const price = (at[index] as number) * step;
    const amount = volume[index] as number;
    const colour = isAsk ? look.down : look.up;
    // The bars of both sides begin at the prices in the middle and extend outwards.
    const bar = (share: number, opacity: number, from: number, high: number) => {
      const length = Math.max(LEAST_BAR, share) * cell;
      context.globalAlpha = opacity;
      context.fillRect(isAsk ? width - cell : cell - length, from, length, high);
    };
    if (index === 0) {
      context.globalAlpha = 0.06;
      context.fillStyle = look.text;
      context.fillRect(0, y, width, rowHeight - 1);
    }
    context.fillStyle = colour;
    bar(amount / largest.volume, 0.24, y, rowHeight - 1);
    bar((total[index] as number) / largest.total, 0.6, y + rowHeight - 1 - TOTAL_PX, TOTAL_PX);
    const flash = 1 - (now - (grownAt[index] as number)) / FLASH_MS;
    if (flash > 0) {
      isFlashing = true;
      context.fillStyle = look.text;
      context.globalAlpha = FLASH_OPACITY[look.isLight ? "light" : "dark"] * flash;
      context.fillRect(isAsk ? width - cell : 0, y, cell, rowHeight - 1);
    }

    const middle = y + rowHeight / 2;
    context.globalAlpha = 1;
    context.font = fonts[index === 0 ? 1 : 0];
    context.fillStyle = colour;
    context.textAlign = "center";
    context.fillText(formatPrice(price, digits), width / 2, middle);
    context.font = fonts[0];
    context.fillStyle = look.text;
    context.textAlign = isAsk ? "left" : "right";
    const text = formatVolume(amount, price, unit);
    context.fillText(text, isAsk ? width - cell + TEXT_GAP : cell - TEXT_GAP, middle);
  }
  context.restore();
  return isFlashing;
}

/** Returns the largest values among the visible rows. The length of the bars is relative to these values. */
function largestIn({ asks, bids }: LadderPicture, first: number, end: number): { volume: number; total: number } {
  const askCount = asks.buckets.count;
  const largest = { volume: 0, total: 0 };
  for (let row = first; row < end; row++) {
    if (row === askCount) continue;
    const { volume, total } = (row < askCount ? asks : bids).buckets;
    const index = row < askCount ? askCount - 1 - row : row - askCount - 1;
    largest.volume = Math.max(largest.volume, volume[index] as number);
    largest.total = Math.max(largest.total, total[index] as number);
  }
  return largest;
}

function paintSpread(
  context: CanvasRenderingContext2D,
  width: number,
  y: number,
  { spread, mid, digits, rowHeight, words }: LadderPicture,
  look: ThemeLook,
  [normal, bold]: readonly [string, string],
): void {
  const height = rowHeight + SPREAD_EXTRA_PX;
  context.globalAlpha = 1;
  context.fillStyle = look.surface;
  context.fillRect(0, y, width, height - 1);
  context.fillStyle = look.border;
  context.fillRect(0, y, width, 1);
  context.fillRect(0, y + height - 2, width, 1);
  const middle = y + height / 2 - 0.5;
  const write = (word: string, value: number | null, x: number, align: "left" | "right") => {
    const text = formatPrice(value, digits);
    context.textAlign = "left";
    context.font = bold;
    const valueWidth = context.measureText(text).width;
    context.font = normal;
    const wordWidth = context.measureText(`${word} `).width;
    const left = align === "left" ? x : x - wordWidth - valueWidth;
    context.fillStyle = look.quiet;
    context.fillText(word, left, middle);
    context.font = bold;
    context.fillStyle = look.text;
    context.fillText(text, left + wordWidth, middle);
  };
  write(words.spread, spread, TEXT_GAP, "left");
  write(words.mid, mid, width - TEXT_GAP, "right");
}
