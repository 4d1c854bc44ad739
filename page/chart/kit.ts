import type { IChartApi, ISeriesApi, ITimeScaleApi, Logical, SeriesType, Time, UTCTimestamp } from "lightweight-charts";
import { quietly } from "../state/quietly";

// This file contains helpers for those calls of the chart library that have pitfalls. Make all other calls directly.

export type ChartApi = IChartApi;
export type CandleSeries = ISeriesApi<"Candlestick">;
export type LineSeries = ISeriesApi<"Line">;
export type TimeScale = ITimeScaleApi<Time>;

/** Returns the colour behind the candles. */
export function paperColour(chart: ChartApi): string {
  const { background } = chart.options().layout;
  return "color" in background ? background.color : background.topColor;
}

/** Marks a time in seconds as a time of the chart library, which has a branded type for it. */
export const kitTime = (seconds: number) => seconds as UTCTimestamp;

/**
 * Use `quietly` for calls into a chart that may have been removed, because the chart library then throws or returns
 * null.
 */
export { quietly };

/**
 * Returns the x coordinate of a position on the time scale. Also works between two bars, where the library returns 0.
 */
export function xOfPosition(scale: TimeScale, position: number): number | null {
  const whole = Math.floor(position);
  const x = scale.logicalToCoordinate(whole as Logical);
  const next = whole === position ? x : scale.logicalToCoordinate((whole + 1) as Logical);
  return x === null || next === null ? null : x + (position - whole) * (next - x);
}

const scrollHolders = new WeakMap<ChartApi, number>();

/** Stops scrolling and zooming, for example while the user draws. Call the returned function to allow both again. */
export function holdScroll(chart: ChartApi): () => void {
  const change = (by: 1 | -1) => {
    const holders = (scrollHolders.get(chart) ?? 0) + by;
    scrollHolders.set(chart, holders);
    const free = holders === 0;
    quietly(() => chart.applyOptions({ handleScroll: free, handleScale: free }));
  };
  let held = true;
  change(1);
  return () => {
    if (held) change(-1);
    held = false;
  };
}

/**
 * Takes the focus from a text field. Call this when the user presses on the chart and the browser doesn't move the
 * focus, because the press was prevented. Otherwise, keys such as Delete, Ctrl+Z and the arrows would still change the
 * field, for example the lots of the next order.
 */
export function endTyping(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/**
 * Call this when a pointer press begins on something that lies over the chart, so that the chart doesn't scroll.
 * Stopping the event isn't enough, because the chart library also listens to mouse and touch events.
 */
export function claimPress(event: PointerEvent, chart: ChartApi | null): void {
  event.preventDefault();
  event.stopPropagation();
  endTyping();
  if (!chart) return;
  const release = holdScroll(chart);
  const done = new AbortController();
  onLetGo(event, done.signal, () => {
    done.abort();
    release();
  });
}

/**
 * Calls `listener` when the pointer is released. Outside of the window, the page may miss the release. So the pointer's
 * next move without a pressed button counts as a release too.
 */
export function onLetGo({ pointerId }: Pick<PointerEvent, "pointerId">, signal: AbortSignal, listener: () => void) {
  const hear = (event: PointerEvent) => {
    if (event.pointerId === pointerId && (event.type !== "pointermove" || event.buttons === 0)) listener();
  };
  for (const type of ["pointerup", "pointercancel", "pointermove"] as const)
    window.addEventListener(type, hear, { capture: true, signal });
}

/**
 * Returns the points sorted by time and without duplicates, as `setData` needs them. With other points, the chart
 * library's production build draws a wrong chart without any error.
 */
export function inOrder<T extends { time: number }>(points: readonly T[]): readonly T[] {
  const isOrdered = points.every((point, at) => at === 0 || (points[at - 1] as T).time < point.time);
  if (isOrdered) return points;
  const sorted = [...points].sort((a, b) => a.time - b.time);
  return sorted.filter((point, at) => at === 0 || (sorted[at - 1] as T).time !== point.time);
}

/** Removes a chart from the page. Also works for a chart that is incomplete or was already removed. */
export function removeChart(chart: ChartApi): void {
  // Stop the automatic resizing first. Otherwise, a pending resize would still reach the removed chart.
  quietly(() => chart.applyOptions({ autoSize: false }));
  quietly(() => chart.remove());
}

/** Returns the point that a series has at exactly this time, or null. */
export function pointAt<K extends SeriesType>(chart: ChartApi, series: ISeriesApi<K>, seconds: number) {
  const at = chart.timeScale().timeToIndex(kitTime(seconds), false);
  return at === null ? null : series.dataByIndex(at);
}
