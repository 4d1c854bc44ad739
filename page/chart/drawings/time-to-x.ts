import type { Logical } from "lightweight-charts";
import { kitTime, type TimeScale, xOfPosition } from "../kit";
import { weekOn } from "../price-chart/future-slots";

/**
 * The mean time between two bars is calculated from up to this many bars, so that it usually includes nights and
 * weekends.
 */
const MEAN_OVER = 500;
const MAX_BEHIND = 500;

/**
 * Returns the x coordinate of a time. Times before the first bar get the x coordinate of the first bar. Times after the
 * last bar get a place at most 500 bars after it.
 */
export function timeToX(scale: TimeScale, time: number): number | null {
  const position = positionOfTime(scale, time);
  if (position === null) return null;
  return xOfPosition(scale, Math.min(Math.max(position, 0), lastPosition(scale) + MAX_BEHIND));
}

/**
 * Returns the position of a time on the time scale. For example, 2.5 is the middle between the third and the fourth
 * bar. Before the first and after the last bar, the position is calculated from the market's trading hours. So a line
 * that begins there keeps its slope in every timeframe.
 */
export function positionOfTime(scale: TimeScale, time: number): number | null {
  // The first bar at or after this time, or the last bar if all bars are earlier.
  const near = scale.timeToIndex(kitTime(time), true);
  const at = near === null ? null : timeAt(scale, near);
  if (near === null || at === null) return null;
  if (time === at) return near;
  const before = near > 0 ? timeAt(scale, near - 1) : null;
  if (time < at && before !== null) return near - (at - time) / (at - before);
  const trading = weekOn(scale);
  if (trading) return near + trading.week.tradedBetween(at, time) / trading.seconds;
  return near + (time - at) / (time < at ? meanDistance(scale) : lastDistance(scale, near));
}

/** The reverse of `positionOfTime`: returns the time, in whole seconds, at a position in bars, such as 2.5. */
export function timeOfPosition(scale: TimeScale, position: number): number | null {
  const last = lastPosition(scale);
  const edge = Math.min(Math.max(Math.floor(position), 0), last);
  const at = timeAt(scale, edge);
  if (at === null) return null;
  if (position === edge) return at;
  const trading = weekOn(scale);
  if (trading && (position > last || position < 0))
    return trading.week.timeAfter(at, (position - edge) * trading.seconds);
  const next = position > edge && edge < last ? timeAt(scale, edge + 1) : null;
  const distance = next !== null ? next - at : position < 0 ? meanDistance(scale) : lastDistance(scale, last);
  return Number.isFinite(distance) ? Math.round(at + (position - edge) * distance) : at;
}

const lastPosition = (scale: TimeScale): number => scale.timeToIndex(kitTime(Number.MAX_SAFE_INTEGER), true) ?? -1;

function timeAt(scale: TimeScale, position: number): number | null {
  const x = scale.logicalToCoordinate(position as Logical);
  return x === null ? null : (scale.coordinateToTime(x) as number | null);
}

const lastDistance = (scale: TimeScale, last: number) => distanceOver(scale, last - 1, last);
const meanDistance = (scale: TimeScale) => distanceOver(scale, 0, Math.min(MEAN_OVER, lastPosition(scale)));

/**
 * Returns the mean time between two bars, in seconds. For a single bar, this time is infinite, so that all times get
 * the position of this bar.
 */
function distanceOver(scale: TimeScale, from: number, to: number): number {
  const [begin, end] = [timeAt(scale, from), timeAt(scale, to)];
  return begin === null || end === null || end <= begin ? Number.POSITIVE_INFINITY : (end - begin) / (to - from);
}
