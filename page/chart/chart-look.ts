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

/** The complete look of a chart: the user's choices, and defaults for everything else. */
export type FullChartDesign = Required<ChartDesign>;

/** The colour of each EMA that the toolbar can switch on, by its number of bars. The toolbar uses the same colours. */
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
 * Returns the theme's colours for a chart whose background is `ground`, a colour that the user may have chosen. If the
 * theme's text would be hard to read on it, the colours of text, grid and borders come from the built-in theme that has
 * the best contrast.
 */
export function coloursOn(ground: string | undefined, theme: ChartColours): ChartColours {
  const contrast = ({ text }: ChartColours) => (ground && contrastOf(text, ground)) || TEXT_CONTRAST;
  if (contrast(theme) >= TEXT_CONTRAST) return theme;
  const { text, grid, border } = [theme, ...BUILT_IN].reduce((a, b) => (contrast(b) > contrast(a) ? b : a));
  return { ...theme, text, grid, border };
}

/** Returns the user's choices for a chart, completed with defaults. */
export function fullDesign(design: ChartDesign, theme: ChartColours, watermark: boolean): FullChartDesign {
  // Check each colour, because designs can come from the server, and the chart library throws on an invalid colour.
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

/** Returns the colours for the candle series. Hidden candles are only transparent, because overlays need the series. */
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

/** Returns the colours for the real candles that are shown behind Heikin-Ashi candles. */
export function translucentCandles({ bull, bullWick, bear, bearWick }: CandleDesign, opacity: number) {
  const thin = (color: string) => hexToRgba(color, opacity);
  return candleColorOptions(
    { bull: thin(bull), bullWick: thin(bullWick), bear: thin(bear), bearWick: thin(bearWick) },
    true,
  );
}

/** Adds an opacity to a colour like "#rgb" or "#rrggbb". Returns all other colours unchanged. */
export function hexToRgba(color: string, alpha: number): string {
  const hex = color.trim();
  if (!HEX_COLOR_PATTERN.test(hex)) return color;
  const rgb = Number.parseInt(expandShortHex(hex).slice(1), 16);
  return `rgba(${rgb >> 16}, ${(rgb >> 8) & 255}, ${rgb & 255}, ${Math.min(1, Math.max(0, alpha))})`;
}

/** Mixes two colours. The result looks like `color` with the opacity `share` over `under`, but isn't transparent. */
export function blend(color: string, share: number, under: string): string {
  const [top, bottom] = [color, under].map((hex) => hexToRgbTriplet(hex)?.split(" ").map(Number));
  if (!top || !bottom) return color;
  return `rgb(${top.map((part, at) => Math.round(part * share + (bottom[at] ?? 0) * (1 - share))).join(", ")})`;
}

/**
 * Returns how strongly drawings snap to the prices of candles. `mode` is the user's setting. Holding the modifier key
 * reverses the setting: from on to off, or from off to strong.
 */
export function effectiveMagnetMode(mode: MagnetMode, modifierHeld: boolean): MagnetMode {
  if (!modifierHeld) return mode;
  return mode === "aus" ? "stark" : "aus";
}

const BAR_PX = 3.9;

/**
 * Returns the range that a new chart shows first, as positions on its time scale. About a third of the width stays
 * empty after the last bar. Returns null if there are fewer than two bars, or if the pane is too narrow.
 */
export function initialVisibleRange(barCount: number, paneWidthPx: number): { from: number; to: number } | null {
  if (barCount < 2 || !(paneWidthPx >= 50)) return null;
  const slots = paneWidthPx / BAR_PX;
  const empty = Math.max(3, Math.round(0.3 * slots));
  const shown = Math.max(1, Math.round(slots - empty));
  const last = barCount - 1;
  return { from: Math.max(-0.5, last - shown), to: last + empty };
}
