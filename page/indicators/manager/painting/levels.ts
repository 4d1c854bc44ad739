import type { ISeriesPrimitiveAxisView } from "lightweight-charts";
import type { ChartApi } from "../../../chart/kit";
import type { IndicatorThreshold } from "../../catalogue";
import type { HostSeries, PaneView } from "./pane-view";

const DASHES = { durchgezogen: [], gepunktet: [1, 2], gestrichelt: [5, 4] };
/** Seen on dark charts only: others draw it in the colour of their texts. */
const WHITE = /^rgba\(255, ?255, ?255/;

export function paintLevels(
  context: CanvasRenderingContext2D,
  view: PaneView,
  levels: readonly IndicatorThreshold[],
  textColour: string,
): void {
  context.lineWidth = 1;
  for (const { value, color, stil = "gestrichelt" } of levels) {
    const y = Math.round(view.y(value)) + 0.5;
    context.globalAlpha = WHITE.test(color) ? 0.3 : 1;
    context.strokeStyle = WHITE.test(color) ? textColour : color;
    context.setLineDash(DASHES[stil]);
    context.beginPath();
    context.moveTo(0, y);
    context.lineTo(view.width, y);
    context.stroke();
  }
  context.globalAlpha = 1;
  context.setLineDash([]);
}

/** What one indicator writes on the axis of its pane. The outer levels come first, as the inner ones may lack the room. */
export interface AxisLevel {
  value: number;
  /** Two indicators of one pane may have the same level. */
  of: object;
}

export const axisLevels = (levels: readonly IndicatorThreshold[] = [], of: object): AxisLevel[] =>
  [...new Set([levels[0], levels.at(-1), ...levels])].flatMap((level) => (level ? [{ value: level.value, of }] : []));

/** Those that can be read: in the pane, and with room between them. */
export function readableLevels(
  levels: readonly AxisLevel[],
  y: (value: number) => number,
  { height, textHeight }: { height: number; textHeight: number },
): AxisLevel[] {
  const taken: number[] = [];
  return levels.filter(({ value }) => {
    const place = y(value);
    const isInside = place >= textHeight / 3 && place <= height - textHeight / 3;
    const fits = isInside && taken.every((other) => Math.abs(other - place) >= textHeight);
    if (fits) taken.push(place);
    return fits;
  });
}

/** Written as the axis's own figures are, which leave them the room. */
export const levelLabels = (
  chart: ChartApi,
  host: () => HostSeries | null,
  written: () => readonly AxisLevel[],
  own: readonly AxisLevel[],
): ISeriesPrimitiveAxisView[] =>
  own.map(({ value, of }) => ({
    // The kit would move it away from others.
    coordinate: () => -1000,
    fixedCoordinate: () => host()?.priceToCoordinate(value) ?? -1000,
    text: () => host()?.priceFormatter().format(value) ?? String(value),
    textColor: () => chart.options().layout.textColor,
    backColor: () => "transparent",
    visible: () => written().some((level) => level.value === value && level.of === of),
    tickVisible: () => false,
  }));
