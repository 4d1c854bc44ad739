import { readText, writeText } from "../../../state/storage/local-storage";
import type { PaletteName } from "../draw/palettes";

export type BookSource = "binance" | "bitget";

/** How the heatmaps of order books look. */
export interface BookLook {
  palette: PaletteName;
  /** Side colours: buy orders green, sell orders red. */
  seiten: boolean;
}

/** The width of what waits now, beside the heat. */
export const PROFILE_PX = 110;
/** Without news for so long a book is old: one comes each second. */
export const SILENT_MS = 10_000;

/** Dollars for each price row. */
export const BRIGHTNESS_THRESHOLDS_USD: readonly number[] = [1e6, 2e6, 5e6, 1e7, 2e7, 5e7];

const PALETTE_KEY = "terminal.heatmap.palette";
const SOURCE_KEY = "terminal.liqmap.source";
const SIDES_KEY = "terminal.heatmap.orderbuch.seiten";
const BRIGHTNESS_KEY = "terminal.heatmap.orderbuch.hellAb";

/** All heatmaps share it. */
export const storedPalette = (): PaletteName => (readText(PALETTE_KEY) === "classic" ? "classic" : "magma");
export const storePalette = (palette: PaletteName) => void writeText(PALETTE_KEY, palette);

export const storedSource = (): BookSource => (readText(SOURCE_KEY) === "bitget" ? "bitget" : "binance");
export const storeSource = (source: BookSource) => void writeText(SOURCE_KEY, source);

export const storedSides = (): boolean => readText(SIDES_KEY) !== "aus";
export const storeSides = (seiten: boolean) => void writeText(SIDES_KEY, seiten ? "an" : "aus");

/** 0 for brightness by comparison. */
export function storedBrightness(): number {
  const stored = Number(readText(BRIGHTNESS_KEY));
  return BRIGHTNESS_THRESHOLDS_USD.includes(stored) ? stored : 0;
}
export const storeBrightness = (usd: number) => void writeText(BRIGHTNESS_KEY, String(usd));
