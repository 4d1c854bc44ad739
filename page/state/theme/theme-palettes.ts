/** The colours of a theme. All fields except `base` are CSS colours. */
export interface ThemePalette {
  /** The built-in theme that this palette is based on. */
  base: "dark" | "light";
  bgBase: string;
  bgElevated: string;
  bgTitlebar: string;
  bgCard: string;
  border: string;
  textPrimary: string;
  textSecondary: string;
  textTertiary: string;
  textMuted: string;
  accent: string;
  chartBg: string;
  chartGrid: string;
  chartText: string;
  chartBorder: string;
  bullColor: string;
  bearColor: string;
  lineColor: string;
  areaTop: string;
  areaBottom: string;
  volumeUp: string;
  volumeDown: string;
}

export type ThemeColorKey = Exclude<keyof ThemePalette, "base">;

export const DARK_THEME: Readonly<ThemePalette> = {
  base: "dark",
  bgBase: "#0b0e14",
  bgElevated: "#11151c",
  bgTitlebar: "#0a0d12",
  bgCard: "#0d111a",
  border: "#1c222d",
  textPrimary: "#e7e9ee",
  textSecondary: "#c2c9d6",
  textTertiary: "#9aa4b2",
  textMuted: "#6b7280",
  accent: "#5c20e9",
  chartBg: "#0d111a",
  chartGrid: "rgba(255,255,255,0.04)",
  chartText: "#9aa4b2",
  chartBorder: "rgba(255,255,255,0.08)",
  bullColor: "#f4ba34",
  bearColor: "#5c20e9",
  lineColor: "#9b87f5",
  areaTop: "rgba(92,32,233,0.35)",
  areaBottom: "rgba(92,32,233,0.02)",
  volumeUp: "#f4ba34",
  volumeDown: "#5c20e9",
};

export const LIGHT_THEME: Readonly<ThemePalette> = {
  base: "light",
  bgBase: "#f5f7fb",
  bgElevated: "#ffffff",
  bgTitlebar: "#e9edf3",
  bgCard: "#ffffff",
  border: "#d1d5db",
  textPrimary: "#11151c",
  textSecondary: "#1f2937",
  textTertiary: "#4b5563",
  textMuted: "#6b7280",
  accent: "#5c20e9",
  chartBg: "#ffffff",
  chartGrid: "rgba(17,21,28,0.07)",
  chartText: "#4b5563",
  chartBorder: "rgba(17,21,28,0.12)",
  bullColor: "#16a34a",
  bearColor: "#dc2626",
  lineColor: "#5c20e9",
  areaTop: "rgba(92,32,233,0.18)",
  areaBottom: "rgba(92,32,233,0.02)",
  volumeUp: "rgba(22,163,74,0.5)",
  volumeDown: "rgba(220,38,38,0.5)",
};

export interface ThemeEditorField {
  key: ThemeColorKey;
  labelKey: string;
  /** True if the colour can be transparent. The user must then type it, because the colour picker can't show that. */
  alpha: boolean;
}

const group = (titleKey: string, keys: readonly ThemeColorKey[], alphaKeys: readonly ThemeColorKey[] = []) => ({
  titleKey,
  fields: keys.map(
    (key): ThemeEditorField => ({ key, labelKey: `themeEditor.${key}`, alpha: alphaKeys.includes(key) }),
  ),
});

export const THEME_EDITOR_FIELDS = [
  group("themeEditor.groupUi", ["bgBase", "bgElevated", "bgTitlebar", "bgCard", "border", "accent"]),
  group("themeEditor.groupText", ["textPrimary", "textSecondary", "textTertiary", "textMuted"]),
  group(
    "themeEditor.groupChart",
    [
      "chartBg",
      "chartText",
      "chartGrid",
      "chartBorder",
      "bullColor",
      "bearColor",
      "lineColor",
      "areaTop",
      "areaBottom",
      "volumeUp",
      "volumeDown",
    ],
    ["chartGrid", "chartBorder", "areaTop", "areaBottom", "volumeUp", "volumeDown"],
  ),
] as const;
