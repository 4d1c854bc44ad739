import type { Density, MagnetMode } from "../state/settings-store";
import {
  type ChartColours,
  chartColours,
  expandShortHex,
  HEX_COLOR_PATTERN,
  hexToRgbTriplet,
  isValidThemeValue,
} from "../state/theme/theme-colors";
import { DARK_THEME, LIGHT_THEME } from "../state/theme/theme-palettes";
import { QUICK_INDICATORS } from "../state/workspace/chart-tools-store";
import type { ChartDesign } from "./chart-design-store";
import { contrastOf, TEXT_CONTRAST } from "./readable-colour";

/** The look of a chart with every field filled. */
export type FullChartDesign = Required<ChartDesign>;

/** By period; the toolbar names them in the same colours. */
export const QUICK_EMA_COLORS: Readonly<Record<number, string>> = Object.fromEntries(
  QUICK_INDICATORS.filter(({ id }) => id.startsWith("ema-")).map(({ id, color }) => [id.slice("ema-".length), color]),
);

const FONT_SIZES: Readonly<Record<Density, number>> = {
  compact: 10,
  normal: 12,
  large: 15,
  "extra-large": 17,
  xxl: 20,
};
export const chartFontSize = (density: Density): number => FONT_SIZES[density] ?? FONT_SIZES.xxl;

const BUILT_IN = [chartColours("dark", DARK_THEME), chartColours("light", LIGHT_THEME)];

/**
 * The theme's colours on the ground that the user chose. On one of the other brightness nobody could read the prices of the
 * axis: text and lines are then those of the built-in theme that suits it.
 */
export function coloursOn(ground: string | undefined, theme: ChartColours): ChartColours {
  const contrast = ({ text }: ChartColours) => (ground && contrastOf(text, ground)) || TEXT_CONTRAST;
  if (contrast(theme) >= TEXT_CONTRAST) return theme;
  const { text, grid, border } = [theme, ...BUILT_IN].reduce((a, b) => (contrast(b) > contrast(a) ? b : a));
  return { ...theme, text, grid, border };
}

/** What the user chose for the chart over what the theme gives. */
export function fullDesign(design: ChartDesign, theme: ChartColours, watermark: boolean): FullChartDesign {
  // Designs come from storage and from the server too, and the chart kit throws at a text that is no colour.
  const pick = (color: string | undefined, fallback: string) =>
    isValidThemeValue("chart", color) ? color.trim() : fallback;
  const bull = pick(design.bull, theme.bull);
  const bear = pick(design.bear, theme.bear);
  const width = design.crosshairWidth ?? 0;
  return {
    showGrid: design.showGrid ?? true,
    watermark: design.watermark ?? watermark,
    background: pick(design.background, theme.background),
    axisColor: pick(design.axisColor, theme.border),
    crosshairColor: pick(design.crosshairColor, theme.text),
    crosshairWidth: [1, 2, 3, 4].includes(width) ? width : 1,
    bull,
    bear,
    bullWick: pick(design.bullWick, bull),
    bearWick: pick(design.bearWick, bear),
  };
}

export const INVISIBLE = "rgba(0,0,0,0)";

type CandleDesign = Pick<FullChartDesign, "bull" | "bullWick" | "bear" | "bearWick">;

/** Invisible candles keep their data and the price scale, to which every overlay is attached. */
export function candleColorOptions(design: CandleDesign, visible: boolean) {
  const paint = (color: string) => (visible ? color : INVISIBLE);
  return {
    upColor: paint(design.bull),
    borderUpColor: paint(design.bull),
    wickUpColor: paint(design.bullWick),
    downColor: paint(design.bear),
    borderDownColor: paint(design.bear),
    wickDownColor: paint(design.bearWick),
  };
}

/** The real candles that shine through Heikin-Ashi ones. */
export function translucentCandles({ bull, bullWick, bear, bearWick }: CandleDesign, opacity: number) {
  const thin = (color: string) => hexToRgba(color, opacity);
  return candleColorOptions(
    { bull: thin(bull), bullWick: thin(bullWick), bear: thin(bear), bearWick: thin(bearWick) },
    true,
  );
}

/** Only for "#rgb" and "#rrggbb": other colours keep their own opacity. */
export function hexToRgba(color: string, alpha: number): string {
  const hex = color.trim();
  if (!HEX_COLOR_PATTERN.test(hex)) return color;
  const rgb = Number.parseInt(expandShortHex(hex).slice(1), 16);
  return `rgba(${rgb >> 16}, ${(rgb >> 8) & 255}, ${rgb & 255}, ${Math.min(1, Math.max(0, alpha))})`;
}

/** What a colour looks like at this opacity over another one, for places that paint no transparency. */
export function blend(color: string, share: number, under: string): string {
  const [top, bottom] = [color, under].map((hex) => hexToRgbTriplet(hex)?.split(" ").map(Number));
  if (!top || !bottom) return color;
  return `rgb(${top.map((part, at) => Math.round(part * share + (bottom[at] ?? 0) * (1 - share))).join(", ")})`;
}

/** While the modifier key is held the magnet is the other way round. */
export function effectiveMagnetMode(mode: MagnetMode, modifierHeld: boolean): MagnetMode {
  if (!modifierHeld) return mode;
  return mode === "aus" ? "stark" : "aus";
}

const BAR_PX = 3.9;

/**
 * The first look at a chart, in positions on its time scale: about a third of the width stays empty behind the last
 * bar. Null when there is nothing to look at or the pane has no width yet.
 */
export function initialVisibleRange(barCount: number, paneWidthPx: number): { from: number; to: number } | null {
  if (barCount < 2 || !(paneWidthPx >= 50)) return null;
  const slots = paneWidthPx / BAR_PX;
  const empty = Math.max(3, Math.round(0.3 * slots));
  const shown = Math.max(1, Math.round(slots - empty));
  const last = barCount - 1;
  return { from: Math.max(-0.5, last - shown), to: last + empty };
}
