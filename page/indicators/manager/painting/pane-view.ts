import type { ISeriesApi, Logical } from "lightweight-charts";
import { type ChartApi, kitTime } from "../../../chart/kit";
import type { Candle } from "../../../state/types";

export type HostSeries = ISeriesApi<"Candlestick"> | ISeriesApi<"Line">;

/**
 * Where the bars are on the time axis. A place is the index of a bar, or a higher number in the empty space after the
 * newest bar.
 */
export interface BarPlaces {
  /** The first and the last index in view, plus one on each side, because lines continue outside of the view. */
  first: number;
  last: number;
  /** The distance between two bars in px. */
  spacing: number;
  x(place: number): number;
}

export interface PaneView extends BarPlaces {
  width: number;
  height: number;
  y(value: number): number;
}

export function placesOf(chart: ChartApi, bars: readonly Candle[]): BarPlaces | null {
  const scale = chart.timeScale();
  const newest = bars.length - 1;
  const range = scale.getVisibleLogicalRange();
  const position = newest < 0 ? null : scale.timeToIndex(kitTime((bars[newest] as Candle).time));
  if (!range || position === null) return null;
  const x = scale.logicalToCoordinate(position as unknown as Logical);
  const before = scale.logicalToCoordinate((position - 1) as Logical);
  if (x === null || before === null) return null;
  const spacing = x - before;
  const shift = newest - position;
  return {
    first: Math.max(0, Math.floor(range.from) + shift - 1),
    last: Math.ceil(range.to) + shift + 1,
    spacing,
    x: (place) => x + (place - newest) * spacing,
  };
}

/**
 * Returns the pane's size, and functions that convert bars and values to px. They use a simple formula, because the
 * chart library's own functions are slow for many values.
 */
export function paneViewOf(
  chart: ChartApi,
  host: HostSeries,
  bars: readonly Candle[],
  { width, height }: { width: number; height: number },
): PaneView | null {
  const places = placesOf(chart, bars);
  const top = host.coordinateToPrice(0);
  const bottom = host.coordinateToPrice(height);
  if (!places || top === null || bottom === null || top === bottom) return null;
  const perValue = height / (bottom - top);
  return { ...places, width, height, y: (value) => (value - top) * perValue };
}
