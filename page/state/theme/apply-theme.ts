import { hexToRgbTriplet, usablePalette } from "./theme-colors";
import type { ThemeColorKey, ThemePalette } from "./theme-palettes";

export const THEME_CSS_VARIABLES = {
  "--c-bg-base": "bgBase",
  "--c-bg-elevated": "bgElevated",
  "--c-bg-titlebar": "bgTitlebar",
  "--c-bg-card": "bgCard",
  "--c-border": "border",
  "--c-text-primary": "textPrimary",
  "--c-text-secondary": "textSecondary",
  "--c-text-tertiary": "textTertiary",
  "--c-text-muted": "textMuted",
} as const satisfies Record<string, ThemeColorKey>;

const ACCENT_VARIABLES = ["--c-violet-500-rgb", "--c-violet-600-rgb"];
const SUBTLE_BORDER = "--c-border-subtle";

/** Applies a theme to the page. The built-in themes are in the style sheet. Only a custom theme sets CSS variables. */
export function applyTheme(theme: string, customTheme: ThemePalette): void {
  if (typeof document === "undefined") return;
  const { classList, style } = document.documentElement;
  const custom = theme === "custom";
  const light = (custom ? customTheme.base : theme) === "light";
  classList.toggle("light", light);
  // Without any of these classes, the style sheet uses the dark colours. So an unknown theme needs no class.
  classList.toggle("dark", custom ? !light : theme === "dark");
  classList.toggle("theme-custom", custom);

  if (!custom) {
    for (const name of [...Object.keys(THEME_CSS_VARIABLES), ...ACCENT_VARIABLES, SUBTLE_BORDER, "color-scheme"])
      style.removeProperty(name);
    return;
  }
  const palette = usablePalette(customTheme);
  for (const [name, key] of Object.entries(THEME_CSS_VARIABLES)) style.setProperty(name, palette[key]);
  // While the user is typing an accent colour, keep the last valid one.
  const accent = hexToRgbTriplet(String(customTheme.accent));
  if (accent) for (const name of ACCENT_VARIABLES) style.setProperty(name, accent);
  style.setProperty(SUBTLE_BORDER, light ? "rgba(0,0,0,0.06)" : "rgba(255,255,255,0.06)");
  style.setProperty("color-scheme", light ? "light" : "dark");
}
