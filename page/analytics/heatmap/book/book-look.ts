import { readText, writeText } from "../../../state/storage/local-storage";
import type { PaletteName } from "../draw/palettes";

export type BookSource = "binance" | "bitget";

/** The look of the heatmaps for order books. */
export interface BookLook {
  palette: PaletteName;
  /** True if buy orders are green and sell orders red. */
  seiten: boolean;
}

/** The width of the profile, which shows the current orders to the right of the heatmap. */
export const PROFILE_PX = 110;
/** If no order book arrives for this long, the last one counts as old. Normally, one arrives every second. */
export const SILENT_MS = 10_000;

/** The user chooses one of these values. A price row with orders for this many dollars is then fully bright. */
export const BRIGHTNESS_THRESHOLDS_USD: readonly number[] = [1e6, 2e6, 5e6, 1e7, 2e7, 5e7];

const PALETTE_KEY = "terminal.heatmap.palette";
const SOURCE_KEY = "terminal.liqmap.source";
const SIDES_KEY = "terminal.heatmap.orderbuch.seiten";
const BRIGHTNESS_KEY = "terminal.heatmap.orderbuch.hellAb";

/** All heatmaps share the palette. */
export const storedPalette = (): PaletteName => (readText(PALETTE_KEY) === "classic" ? "classic" : "magma");
export const storePalette = (palette: PaletteName) => void writeText(PALETTE_KEY, palette);

export const storedSource = (): BookSource => (readText(SOURCE_KEY) === "bitget" ? "bitget" : "binance");
export const storeSource = (source: BookSource) => void writeText(SOURCE_KEY, source);

export const storedSides = (): boolean => readText(SIDES_KEY) !== "aus";
export const storeSides = (seiten: boolean) => void writeText(SIDES_KEY, seiten ? "an" : "aus");

/**
 * Returns how many dollars of orders a price row needs to be shown at full brightness. 0 means that the brightness
 * depends on the other rows.
 */
export function storedBrightness(): number {
  const stored = Number(readText(BRIGHTNESS_KEY));
  return BRIGHTNESS_THRESHOLDS_USD.includes(stored) ? stored : 0;
}
export const storeBrightness = (usd: number) => void writeText(BRIGHTNESS_KEY, String(usd));
