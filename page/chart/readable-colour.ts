import { hexToRgbTriplet } from "../state/theme/theme-colors";

/** The lowest contrast to the background, from 1 to 21, at which texts and lines are still easy to see. */
export const TEXT_CONTRAST = 4.5;
export const LINE_CONTRAST = 3;

const readableColours = new Map<string, string>();
const MOST_KNOWN = 500;

/**
 * Returns the colour, darkened if it has too little contrast on a light background. Most colours of charts are made for
 * dark backgrounds.
 */
export function readableOn(paper: string, colour: string, contrast: number): string {
  const key = `${paper} ${colour} ${contrast}`;
  const found = readableColours.get(key);
  if (found !== undefined) return found;
  if (readableColours.size >= MOST_KNOWN) readableColours.clear();
  const readable = darkened(rgbOf(paper), rgbOf(colour), contrast) ?? colour;
  readableColours.set(key, readable);
  return readable;
}

/** Returns the contrast between two colours, from 1 to 21. Returns null if the format of a colour isn't supported. */
export function contrastOf(colour: string, paper: string): number | null {
  const [one, other] = [rgbOf(colour), rgbOf(paper)];
  if (!one || !other) return null;
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

type Rgb = readonly number[];

/**
 * Returns the colour, darkened until it has enough contrast to the light background `paper`. Returns null if the colour
 * can stay as it is, if the background is dark, or if the format of a colour isn't supported.
 */
function darkened(paper: Rgb | null, colour: Rgb | null, contrast: number): string | null {
  if (!paper || !colour || luminance(paper) < 0.4) return null;
  const most = (luminance(paper) + 0.05) / contrast - 0.05;
  if (luminance(colour) <= most) return null;
  let share = 1;
  while (share > 0 && luminance(colour.map((part) => part * share)) > most) share -= 0.05;
  return `rgb(${colour.map((part) => Math.round(part * Math.max(0, share))).join(", ")})`;
}

/** Returns red, green and blue. Returns null if the format isn't supported, or if the colour is translucent. */
function rgbOf(colour: string): Rgb | null {
  const plain = hexToRgbTriplet(colour) ?? /^rgb\(([\d\s,.]+)\)$/.exec(colour)?.[1];
  const parts = plain?.split(/[\s,]+/).map(Number);
  return parts?.length === 3 && parts.every(Number.isFinite) ? parts : null;
}

function luminance(colour: Rgb): number {
  const [red = 0, green = 0, blue = 0] = colour.map((part) => {
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
