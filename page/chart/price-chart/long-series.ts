import {
  type ISeriesApi,
  MismatchDirection,
  type SeriesDataItemTypeMap,
  type SeriesDefinition,
  type SeriesPartialOptionsMap,
} from "lightweight-charts";
import type { ChartApi } from "../kit";

type Kind = "Candlestick" | "Line" | "Area";

/** The newest part holds at least so many points of a long series, and at most twice as many. */
const NEWEST = 1000;
/** Without a word of the kit on the price axis. */
export const QUIET = { priceLineVisible: false, lastValueVisible: false } as const;

/**
 * At each change of one point the kit makes all points of that series anew, which with 50,000 bars took most of the time
 * of a price. So older ones stand in a series of their own, which rests. To all who use it this is one series.
 */
export function addLongSeries<K extends Kind>(
  chart: ChartApi,
  definition: SeriesDefinition<K>,
  options: SeriesPartialOptionsMap[K],
): ISeriesApi<K> {
  type Point = SeriesDataItemTypeMap[K];
  const older = chart.addSeries(definition, { ...options, ...QUIET });
  const series = chart.addSeries(definition, options);
  // The kit knows a series by this very object, so it answers for the whole, and a copy of it for the newest part.
  const newest: ISeriesApi<K> = Object.assign(Object.create(Object.getPrototypeOf(series)), series);
  // Two lines meet in a point that both have.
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
    // In this order no point is missing for a moment, and the view stays.
    setOlder([...older.data().slice(0, olderCount - shared), ...points.slice(0, at + shared)] as Point[]);
    setNewest(points.slice(at));
  }

  const whole: Partial<ISeriesApi<K>> = {
    setData(points) {
      const at = splitAt(points.length);
      // The kit numbers all its places anew for each series that has new ones: the few first, then the many.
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
