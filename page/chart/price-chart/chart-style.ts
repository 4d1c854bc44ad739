import { type ChartOptions, ColorType, type DeepPartial, type LineWidth } from "lightweight-charts";
import type { ChartColours } from "../../state/theme/theme-colors";
import type { Language } from "../../texts";
import { type FullChartDesign, hexToRgba } from "../chart-look";

/** What a chart is painted with; a change never makes a new chart. */
export interface ChartStyle {
  design: FullChartDesign;
  colours: ChartColours;
  fontSize: number;
  /** Of the terminal, not of the system: names the months. */
  language: Language;
  /** Of the real candles under Heikin-Ashi ones. */
  overlayOpacity: number;
}

export function styleOptions({ design, colours, fontSize, language }: ChartStyle): DeepPartial<ChartOptions> {
  const grid = { color: colours.grid, visible: design.showGrid };
  const crosshair = {
    color: design.crosshairColor,
    width: design.crosshairWidth as LineWidth,
    // Stands out from the figures of the axis in every theme; the kit writes on it in black or white.
    labelBackgroundColor: design.crosshairColor,
  };
  return {
    layout: {
      background: { type: ColorType.Solid, color: design.background },
      textColor: colours.text,
      fontSize,
      fontFamily: "-apple-system, Segoe UI, sans-serif",
      attributionLogo: false,
      panes: { separatorColor: design.axisColor, separatorHoverColor: hexToRgba(colours.text, 0.3) },
    },
    localization: { locale: language },
    grid: { vertLines: grid, horzLines: grid },
    crosshair: { vertLine: crosshair, horzLine: crosshair },
    rightPriceScale: { borderColor: design.axisColor, entireTextOnly: true },
    timeScale: { borderColor: design.axisColor },
  };
}
