import type { ISeriesPrimitiveAxisView } from "lightweight-charts";
import type { ChartApi } from "../../../chart/kit";
import type { IndicatorThreshold } from "../../catalogue";
import type { HostSeries, PaneView } from "./pane-view";

const DASHES = { durchgezogen: [], gepunktet: [1, 2], gestrichelt: [5, 4] };
/** White levels can be seen only on a dark chart, so they are drawn in the colour of the chart's texts. */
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

/** A fixed level whose value is written on the axis of the pane. */
export interface AxisLevel {
  value: number;
  /** The indicator that the level belongs to. Two indicators in one pane can have the same level. */
  owner: object;
}

/** Returns all levels, the two outermost first, so that these keep their labels if there isn't room for all. */
export const axisLevels = (levels: readonly IndicatorThreshold[] = [], owner: object): AxisLevel[] =>
  [...new Set([levels[0], levels.at(-1), ...levels])].flatMap((level) =>
    level ? [{ value: level.value, owner }] : [],
  );

/** Returns the levels whose labels fit into the pane without covering each other. */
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

/** Returns the labels of the levels on the axis, in the same style as the numbers that the axis itself writes. */
export const levelLabels = (
  chart: ChartApi,
  host: () => HostSeries | null,
  written: () => readonly AxisLevel[],
  own: readonly AxisLevel[],
): ISeriesPrimitiveAxisView[] =>
  own.map(({ value, owner }) => ({
    // Only `fixedCoordinate` places the label. The chart library also requires `coordinate`, and keeps space free
    // there, so return a point far outside of the chart.
    coordinate: () => -1000,
    fixedCoordinate: () => host()?.priceToCoordinate(value) ?? -1000,
    text: () => host()?.priceFormatter().format(value) ?? String(value),
    textColor: () => chart.options().layout.textColor,
    backColor: () => "transparent",
    visible: () => written().some((level) => level.value === value && level.owner === owner),
    tickVisible: () => false,
  }));
