import type { ISeriesPrimitiveAxisView } from "lightweight-charts";
import type { ChartApi } from "../../../chart/kit";
import type { IndicatorThreshold } from "../../catalogue";
import { type HostSeries, type PaneView, paperColour } from "./pane-view";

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

/**
 * The levels on the axis, written as its own figures are, of which they may cover one. In a low pane the inner levels
 * leave the room to the outer.
 */
export function levelLabels(
  chart: ChartApi,
  host: () => HostSeries | null,
  levels: readonly IndicatorThreshold[],
): ISeriesPrimitiveAxisView[] {
  const outerFirst = [...new Set([levels[0], levels.at(-1), ...levels])].filter((level) => level !== undefined);
  const layout = () => chart.options().layout;
  const y = ({ value }: IndicatorThreshold) => host()?.priceToCoordinate(value) ?? Number.NaN;
  const hasRoom = (at: number): boolean => {
    const own = y(outerFirst[at] as IndicatorThreshold);
    const needed = layout().fontSize * 1.5;
    return outerFirst.slice(0, at).every((other, before) => Math.abs(y(other) - own) >= needed || !hasRoom(before));
  };
  return outerFirst.map((level, at) => ({
    coordinate: () => y(level),
    text: () => host()?.priceFormatter().format(level.value) ?? level.label,
    textColor: () => layout().textColor,
    backColor: () => paperColour(chart),
    visible: () => Number.isFinite(y(level)) && hasRoom(at),
    tickVisible: () => false,
  }));
}
