import { DARK_THEME, LIGHT_THEME, type ThemePalette } from "./theme-palettes";

export const THEME_VALUE_MAX_CHARS = 64;
export const HEX_COLOR_PATTERN = /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i;
export const THEME_COLOR_FALLBACK_PATTERN = /^(?:#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})|rgba?\([\d.,%/ ]+\))$/i;

/** Matches only CSS colours that charts can draw, so no wide-gamut colours and no keywords such as "inherit". */
const PLAIN_COLOR = /^(?:#|(?:rgb|hsl|hwb)a?\(|(?!(?:inherit|initial|unset|revert|revert-layer)$)[a-z-]+$)/i;

/** Returns true if a typed, stored or imported value is a valid colour for this field of a palette. */
export function isValidThemeValue(key: string, value: unknown): value is string {
  if (typeof value !== "string") return false;
  const color = value.trim();
  if (color === "" || color.length > THEME_VALUE_MAX_CHARS) return false;
  if (key === "accent") return HEX_COLOR_PATTERN.test(color);
  if (typeof CSS === "undefined" || !CSS.supports) return THEME_COLOR_FALLBACK_PATTERN.test(color);
  return PLAIN_COLOR.test(color) && CSS.supports("color", color);
}

/** Expands "#abc" to "#aabbcc". */
export const expandShortHex = (value: string): string =>
  /^#[0-9a-f]{3}$/i.test(value) ? value.replace(/[0-9a-f]/gi, "$&$&") : value;

/** Returns the "r g b" string that the style sheet needs for transparent colours. Null if `text` isn't a hex colour. */
export function hexToRgbTriplet(text: string): string | null {
  const color = text.trim();
  if (!HEX_COLOR_PATTERN.test(color)) return null;
  const rgb = Number.parseInt(expandShortHex(color).slice(1), 16);
  return `${rgb >> 16} ${(rgb >> 8) & 255} ${rgb & 255}`;
}

/**
 * Returns the palette with every invalid colour replaced by the built-in one. Colours are stored while the user types,
 * so the palette can contain "#0b0e1", and a chart with such a colour would throw.
 */
export function usablePalette(palette: ThemePalette): ThemePalette {
  const builtIn = palette.base === "light" ? LIGHT_THEME : DARK_THEME;
  const pick = ([key, fallback]: [string, string]) => {
    const value: unknown = palette[key as keyof ThemePalette];
    return [key, key !== "base" && isValidThemeValue(key, value) ? value.trim() : fallback];
  };
  return Object.fromEntries(Object.entries(builtIn).map(pick)) as unknown as ThemePalette;
}

export interface ChartColours {
  background: string;
  text: string;
  grid: string;
  border: string;
  bull: string;
  bear: string;
  line: string;
  areaTop: string;
  areaBottom: string;
  volumeUp: string;
  volumeDown: string;
}

export function chartColours(theme: string, customTheme: ThemePalette): ChartColours {
  const palette = theme === "light" ? LIGHT_THEME : theme === "custom" ? usablePalette(customTheme) : DARK_THEME;
  return {
    background: palette.chartBg,
    text: palette.chartText,
    grid: palette.chartGrid,
    border: palette.chartBorder,
    bull: palette.bullColor,
    bear: palette.bearColor,
    line: palette.lineColor,
    areaTop: palette.areaTop,
    areaBottom: palette.areaBottom,
    volumeUp: palette.volumeUp,
    volumeDown: palette.volumeDown,
  };
}
