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
export function pixelToPoint({ chart, series }: ChartContext, { x, y }: Pixel): DrawingPoint | null {
  const scale = chart.timeScale();
  const position = scale.coordinateToLogical(x);
  const time = position === null ? null : timeOfPosition(scale, position);
  const price = series.coordinateToPrice(y);
  return time === null || price === null ? null : { time, price };
}

export function pointToPixel({ chart, series }: ChartContext, { time, price }: DrawingPoint): Pixel | null {
  const scale = chart.timeScale();
  const position = positionOfTime(scale, time);
  const x = position === null ? null : xOfPosition(scale, position);
  const y = series.priceToCoordinate(price);
  return x === null || y === null ? null : { x, y };
}

/** Nothing when one of the points has no place. A level has no time, and a vertical line no price. */
export function drawingToPixels(context: ChartContext, { type, points }: Drawing): Pixel[] {
  if (type === "horizontal") {
    const y = points[0] ? context.series.priceToCoordinate(points[0].price) : null;
    return y === null ? [] : [{ x: 0, y }];
  }
  if (type === "vertical") {
    const scale = context.chart.timeScale();
    const position = points[0] ? positionOfTime(scale, points[0].time) : null;
    const x = position === null ? null : xOfPosition(scale, position);
    return x === null ? [] : [{ x, y: 0 }];
  }
  const pixels = points.map((point) => pointToPixel(context, point));
  return pixels.every((pixel) => pixel !== null) ? pixels : [];
}

/** So many bars later, and so much higher. By bars, since a shape would change its width over a weekend. */
export function shiftPoint({ chart }: ChartContext, point: DrawingPoint, bars: number, price: number): DrawingPoint {
  const scale = chart.timeScale();
  const position = bars === 0 ? null : positionOfTime(scale, point.time);
  const time = position === null ? null : timeOfPosition(scale, position + bars);
  return { time: time ?? point.time, price: point.price + price };
}
