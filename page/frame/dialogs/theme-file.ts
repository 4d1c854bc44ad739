import { isRecord } from "../../../src/page-api/is-record";
import { isValidThemeValue } from "../../state/theme/theme-colors";
import type { ThemePalette } from "../../state/theme/theme-palettes";
import { offerDownload } from "../offer-download";

export const THEME_FILE_MAX_BYTES = 65_536;

export const exportTheme = (palette: ThemePalette): void => offerDownload("brantel-theme.json", palette);

/** Returns the current theme with all valid colours from the file. Returns null if the file isn't a theme. */
export async function readThemeFile(file: File, current: ThemePalette): Promise<ThemePalette | null> {
  if (file.size > THEME_FILE_MAX_BYTES) return null;
  try {
    return themeFrom(JSON.parse(await file.text()), current);
  } catch {
    return null;
  }
}

function themeFrom(content: unknown, current: ThemePalette): ThemePalette | null {
  if (!isRecord(content) || (content.base !== "dark" && content.base !== "light")) return null;
  const colours = Object.entries(current).map(([key, value]) => {
    const given = content[key];
    return [key, key !== "base" && isValidThemeValue(key, given) ? given.trim() : value];
  });
  return { ...Object.fromEntries(colours), base: content.base } as ThemePalette;
}
