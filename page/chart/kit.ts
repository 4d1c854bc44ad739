import type { IChartApi, ISeriesApi, ITimeScaleApi, Logical, SeriesType, Time, UTCTimestamp } from "lightweight-charts";
import { quietly } from "../state/quietly";

/**
 * The chart kit is used plainly; only the calls that hold a trap go through this module.
 */
export type ChartApi = IChartApi;
export type CandleSeries = ISeriesApi<"Candlestick">;
export type LineSeries = ISeriesApi<"Line">;
export type TimeScale = ITimeScaleApi<Time>;

/** The colour behind the candles. */
export function paperColour(chart: ChartApi): string {
  const { background } = chart.options().layout;
  return "color" in background ? background.color : background.topColor;
}

/** Our times are seconds; the kit only brands them. */
export const kitTime = (seconds: number) => seconds as UTCTimestamp;

/** Around calls that may meet a chart that is already gone: the kit then throws or answers null. */
export { quietly };

/** The x of a position between two bars too, for which the kit itself answers 0. */
export function xOfPosition(scale: TimeScale, position: number): number | null {
  const whole = Math.floor(position);
  const x = scale.logicalToCoordinate(whole as Logical);
  const next = whole === position ? x : scale.logicalToCoordinate((whole + 1) as Logical);
  return x === null || next === null ? null : x + (position - whole) * (next - x);
}

const scrollHolders = new WeakMap<ChartApi, number>();

/** Keeps the chart from scrolling and zooming until the answer is called; for drawing modes and drags. */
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
 * Takes a pointer press that began on something over the chart. Stopping the event alone doesn't keep the kit from
 * scrolling: it listens to the mouse events that follow, and to touches.
 */
export function claimPress(event: PointerEvent, chart: ChartApi | null): void {
  event.preventDefault();
  event.stopPropagation();
  if (!chart) return;
  const release = holdScroll(chart);
  const done = new AbortController();
  onLetGo(event, done.signal, () => {
    done.abort();
    release();
  });
}

/** Hears when a pointer is let go. In another program's window nobody tells: there its first move without a button does. */
export function onLetGo({ pointerId }: Pick<PointerEvent, "pointerId">, signal: AbortSignal, listener: () => void) {
  const hear = (event: PointerEvent) => {
    if (event.pointerId === pointerId && (event.type !== "pointermove" || event.buttons === 0)) listener();
  };
  for (const type of ["pointerup", "pointercancel", "pointermove"] as const)
    window.addEventListener(type, hear, { capture: true, signal });
}

/** Points as a full write needs them: the kit's production build draws unsorted or double times wrong, in silence. */
export function inOrder<T extends { time: number }>(points: readonly T[]): readonly T[] {
  const isOrdered = points.every((point, at) => at === 0 || (points[at - 1] as T).time < point.time);
  if (isOrdered) return points;
  const sorted = [...points].sort((a, b) => a.time - b.time);
  return sorted.filter((point, at) => at === 0 || (sorted[at - 1] as T).time !== point.time);
}

/** Takes the chart off the page. It may be half built or gone. */
export function removeChart(chart: ChartApi): void {
  // A resize that is under way would otherwise reach the removed chart.
  quietly(() => chart.applyOptions({ autoSize: false }));
  quietly(() => chart.remove());
}

/** What a series shows at a time of its own. */
export function pointAt<K extends SeriesType>(chart: ChartApi, series: ISeriesApi<K>, seconds: number) {
  const at = chart.timeScale().timeToIndex(kitTime(seconds), false);
  return at === null ? null : series.dataByIndex(at);
}
