import { type ChartOptions, ColorType, type DeepPartial, type LineWidth } from "lightweight-charts";
import type { ChartColours } from "../../state/theme/theme-colors";
import type { Language } from "../../texts";
import { type FullChartDesign, hexToRgba } from "../chart-look";

/** How a chart is painted. Changes are applied to the existing chart, without creating a new one. */
export interface ChartStyle {
  design: FullChartDesign;
  colours: ChartColours;
  fontSize: number;
  /** The terminal's language, which the time axis uses for the names of months. */
  language: Language;
  /** The opacity of the real candles behind Heikin-Ashi candles. */
  overlayOpacity: number;
}

export function styleOptions({ design, colours, fontSize, language }: ChartStyle): DeepPartial<ChartOptions> {
  const grid = { color: colours.grid, visible: design.showGrid };
  const crosshair = {
    color: design.crosshairColor,
    width: design.crosshairWidth as LineWidth,
    // The crosshair's colour makes the label stand out from the axis. The chart library picks black or white text for
    // it.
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
