import type { BarsAhead } from "../../state/accounts/account-clock";
import { barTimeOf, utcOfBarTime } from "../bar-time";
import { type CandleSeries, type ChartApi, xOfPosition } from "../kit";
import type { Drawing, DrawingPoint } from "./drawing";
import { positionOfTime, timeOfPosition } from "./time-to-x";

/** The chart on which drawings are placed. */
export interface ChartContext {
  chart: ChartApi;
  series: CandleSeries;
  /** The size of the chart's pane, in px. */
  width(): number;
  height(): number;
  /** Returns how far the clock of the bars is ahead of UTC (see `BarsAhead`). The times of drawings are in UTC. */
  ahead(): BarsAhead;
}

/** A position in the chart's pane, in px from its upper left corner. */
export interface Pixel {
  x: number;
  y: number;
}

export interface PaneSize {
  width: number;
  height: number;
}

/** Returns the time and price at a position. Between the first and the last bar, the time is always that of a bar. */
export function pixelToPoint(context: ChartContext, { x, y }: Pixel): DrawingPoint | null {
  const position = context.chart.timeScale().coordinateToLogical(x);
  const time = position === null ? null : timeAtPosition(context, position);
  const price = context.series.coordinateToPrice(y);
  return time === null || price === null ? null : { time, price };
}

export function pointToPixel(context: ChartContext, { time, price }: DrawingPoint): Pixel | null {
  const x = xOfTime(context, time);
  const y = context.series.priceToCoordinate(price);
  return x === null || y === null ? null : { x, y };
}

/** Returns the position on the chart's time scale for the UTC time of a drawing's point. */
export const positionInBars = ({ chart, ahead }: ChartContext, time: number): number | null =>
  positionOfTime(chart.timeScale(), barTimeOf(time, ahead()));

function timeAtPosition({ chart, ahead }: ChartContext, position: number): number | null {
  const time = timeOfPosition(chart.timeScale(), position);
  return time === null ? null : utcOfBarTime(time, ahead());
}

function xOfTime(context: ChartContext, time: number): number | null {
  const position = positionInBars(context, time);
  return position === null ? null : xOfPosition(context.chart.timeScale(), position);
}

/**
 * Returns the positions of a drawing's points, or an empty list if a point has no position. A horizontal line needs
 * only a price, and a vertical line only a time.
 */
export function drawingToPixels(context: ChartContext, { type, points }: Drawing): Pixel[] {
  if (type === "horizontal") {
    const y = points[0] ? context.series.priceToCoordinate(points[0].price) : null;
    return y === null ? [] : [{ x: 0, y }];
  }
  if (type === "vertical") {
    const x = points[0] ? xOfTime(context, points[0].time) : null;
    return x === null ? [] : [{ x, y: 0 }];
  }
  const pixels = points.map((point) => pointToPixel(context, point));
  return pixels.every((pixel) => pixel !== null) ? pixels : [];
}

/**
 * Moves a point by a number of bars and by a price. Counts bars instead of seconds, because otherwise a shape would get
 * wider or narrower when it is moved over a weekend.
 */
export function shiftPoint(context: ChartContext, point: DrawingPoint, bars: number, price: number): DrawingPoint {
  const position = bars === 0 ? null : positionInBars(context, point.time);
  const time = position === null ? null : timeAtPosition(context, position + bars);
  return { time: time ?? point.time, price: point.price + price };
}
