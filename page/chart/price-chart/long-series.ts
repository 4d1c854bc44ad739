import {
  type ISeriesApi,
  MismatchDirection,
  type SeriesDataItemTypeMap,
  type SeriesDefinition,
  type SeriesPartialOptionsMap,
} from "lightweight-charts";
import type { ChartApi } from "../kit";

type Kind = "Candlestick" | "Line" | "Area";

/**
 * A series with more than twice this many points is split into an older and a newest part. The newest part then has at
 * least this many points, and at most twice as many.
 */
const NEWEST = 1000;
/** Hides the line and the axis label that the chart library shows for the last value of a series. */
export const QUIET = { priceLineVisible: false, lastValueVisible: false } as const;

/**
 * Adds a series that can have many points. When one point changes, the chart library processes all points of its
 * series. With 50,000 bars, that took most of the time of a price update. So the older points are in a second series,
 * which rarely changes. The returned object behaves like a single series.
 */
export function addLongSeries<K extends Kind>(
  chart: ChartApi,
  definition: SeriesDefinition<K>,
  options: SeriesPartialOptionsMap[K],
): ISeriesApi<K> {
  type Point = SeriesDataItemTypeMap[K];
  const older = chart.addSeries(definition, { ...options, ...QUIET });
  const series = chart.addSeries(definition, options);
  // The chart library recognises a series only by the object that `addSeries` has returned, so callers must get this
  // object. Its methods are replaced with those of `whole`, which treat both parts as one series. `newest` is a copy
  // that keeps the original methods, which reach only the newest part.
  const newest: ISeriesApi<K> = Object.assign(Object.create(Object.getPrototypeOf(series)), series);
  // The two parts of a line share one point, because otherwise there would be a gap between them.
  const shared = definition.type === "Candlestick" ? 0 : 1;
  let olderCount = 0;
  let newestCount = 0;
  let firstTime = 0;
  let lastTime = 0;

  const splitAt = (count: number) => (count > 2 * NEWEST ? count - NEWEST : 0);
  function setOlder(points: Point[]): void {
    if (points.length + olderCount > 0) older.setData(points);
    olderCount = points.length;
  }
  function setNewest(points: Point[]): void {
    newest.setData(points);
    newestCount = points.length;
    firstTime = timeOf(points[0]);
    lastTime = timeOf(points.at(-1));
  }
  function moveOnToOlder(): void {
    const points = newest.data() as Point[];
    const at = splitAt(points.length);
    // Write the older part first, so that no point is missing in the meantime, and the view doesn't move.
    setOlder([...older.data().slice(0, olderCount - shared), ...points.slice(0, at + shared)] as Point[]);
    setNewest(points.slice(at));
  }

  const whole: Partial<ISeriesApi<K>> = {
    setData(points) {
      const at = splitAt(points.length);
      // Each write of new times makes the chart library renumber all points that it already has. So write the short
      // newest part first: the second write then renumbers only these few points.
      setNewest(at > 0 ? points.slice(at) : points);
      setOlder(at > 0 ? points.slice(0, at + shared) : []);
    },
    update(point, isOlder) {
      const time = timeOf(point);
      if (time < firstTime) {
        older.update(point, isOlder);
        return;
      }
      newest.update(point, isOlder);
      if (time <= lastTime) return;
      lastTime = time;
      newestCount++;
      if (splitAt(newestCount) > 0) moveOnToOlder();
    },
    data: () => [...older.data().slice(0, Math.max(0, olderCount - shared)), ...newest.data()],
    dataByIndex(index, direction) {
      const [first, second] = direction === MismatchDirection.NearestRight ? [older, newest] : [newest, older];
      return first.dataByIndex(index, direction) ?? second.dataByIndex(index, direction);
    },
    applyOptions(changed) {
      older.applyOptions({ ...changed, ...QUIET });
      newest.applyOptions(changed);
    },
  };
  return Object.assign(series, whole);
}

const timeOf = (point: { time: unknown } | undefined) => Number(point?.time ?? 0);
