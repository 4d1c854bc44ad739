import { useMemo } from "react";
import { SettingsStore } from "../../state/settings-store";
import { chartColours } from "../../state/theme/theme-colors";
import { currentLanguage, useT } from "../../texts";
import { useEffectiveChartDesign } from "../chart-design-store";
import { chartFontSize, coloursOn, fullDesign } from "../chart-look";
import { useHaOverlay } from "../chart-prefs-store";
import type { ChartStyle } from "../price-chart/chart-style";

export function useChartStyle(panelId: string): ChartStyle {
  const theme = SettingsStore((state) => state.theme);
  const custom = SettingsStore((state) => (state.theme === "custom" ? state.customTheme : null));
  const density = SettingsStore((state) => state.density);
  const watermark = SettingsStore((state) => state.watermarkVisible);
  useT();
  const language = currentLanguage();
  const design = useEffectiveChartDesign(panelId);
  const { opacity: overlayOpacity } = useHaOverlay(panelId);
  return useMemo(() => {
    const ofTheme = chartColours(theme, custom ?? SettingsStore.getState().customTheme);
    const colours = coloursOn(design.background, ofTheme);
    const fontSize = chartFontSize(density);
    return { design: fullDesign(design, colours, watermark), colours, fontSize, language, overlayOpacity };
  }, [theme, custom, density, watermark, design, language, overlayOpacity]);
}
