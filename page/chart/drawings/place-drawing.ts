import type { BarsAhead } from "../../state/accounts/account-clock";
import { barTimeOf, utcOfBarTime } from "../bar-time";
import { type CandleSeries, type ChartApi, xOfPosition } from "../kit";
import type { Drawing, DrawingPoint } from "./drawing";
import { positionOfTime, timeOfPosition } from "./time-to-x";

/** The chart that drawings lie on. */
export interface ChartContext {
  chart: ChartApi;
  series: CandleSeries;
  /** Of the pane. */
  width(): number;
  height(): number;
  /** Of the bars' times ahead of those of the drawings. */
  ahead(): BarsAhead;
}

/** In the chart's pane, from its upper left corner. */
export interface Pixel {
  x: number;
  y: number;
}

export interface PaneSize {
  width: number;
  height: number;
}

/** What lies at a place of the pane; among the bars the time is always that of one. */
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

/** Where the time of a drawing's point lies among the chart's bars. */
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

/** Nothing when one of the points has no place. A level has no time, and a vertical line no price. */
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

/** So many bars later, and so much higher. By bars, since a shape would change its width over a weekend. */
export function shiftPoint(context: ChartContext, point: DrawingPoint, bars: number, price: number): DrawingPoint {
  const position = bars === 0 ? null : positionInBars(context, point.time);
  const time = position === null ? null : timeAtPosition(context, position + bars);
  return { time: time ?? point.time, price: point.price + price };
}
