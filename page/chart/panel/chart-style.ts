import { type ChartOptions, ColorType, type DeepPartial, type LineWidth } from "lightweight-charts";
import type { ChartColours } from "../../state/theme/theme-colors";
import type { FullChartDesign } from "../chart-look";

/** What a chart is painted with; a change never makes a new chart. */
export interface ChartStyle {
  design: FullChartDesign;
  colours: ChartColours;
  fontSize: number;
  /** Of the real candles under Heikin-Ashi ones. */
  overlayOpacity: number;
}

export function styleOptions({ design, colours, fontSize }: ChartStyle): DeepPartial<ChartOptions> {
  const grid = { color: colours.grid, visible: design.showGrid };
  const crosshair = { color: design.crosshairColor, width: design.crosshairWidth as LineWidth };
  return {
    layout: {
      background: { type: ColorType.Solid, color: design.background },
      textColor: colours.text,
      fontSize,
      fontFamily: "-apple-system, Segoe UI, sans-serif",
      attributionLogo: false,
    },
    grid: { vertLines: grid, horzLines: grid },
    crosshair: { vertLine: crosshair, horzLine: crosshair },
    rightPriceScale: { borderColor: design.axisColor },
    timeScale: { borderColor: design.axisColor },
  };
}
