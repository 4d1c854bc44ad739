import { lastBarAt } from "../../chart/last-bar-at";
import { isPositive } from "../../state/numbers";
import { type FormationLine, type Point, priceOn } from "./formation-types";

/** All times on the chart's time axis, the earliest first. They include the empty slots after the last bar. */
export type Slots = readonly { readonly time: number }[];

/**
 * Returns a line's points, moved to times that exist on the time axis. Null if the whole line is outside of the axis.
 */
export function placeFormationLine({ punkte, projection }: FormationLine, slots: Slots): Point[] | null {
  const last = slots.at(-1);
  const points = projection && last ? projectFormationLine(punkte, projection, last.time) : punkte;
  return points && snapLineToBars(points, slots);
}

/** Extends a pattern's boundary to the right, until it meets a target price, the opposite boundary or `lastTime`. */
function projectFormationLine(
  points: readonly Point[],
  { targets, opposite }: NonNullable<FormationLine["projection"]>,
  lastTime: number,
): Point[] | null {
  const [first, second] = points;
  if (!first || !second || second.time <= first.time) return null;
  if (lastTime <= second.time) return [first, second];
  const slope = slopeOf(first, second);
  let end = lastTime;
  const endAt = (time: number, earliest: number) => {
    if (time >= earliest && time < end) end = time;
  };
  if (slope !== 0) for (const target of targets) endAt(second.time + (target - second.price) / slope, second.time);
  if (opposite) {
    const closing = slope - slopeOf(...opposite);
    const apart = priceOn(opposite, second.time) - second.price;
    if (closing !== 0 && Number.isFinite(closing))
      endAt(second.time + apart / closing, Math.max(second.time, opposite[1].time));
  }
  const price = priceOn([first, second], end);
  return isPositive(price) ? [first, { time: end, price }] : [first, second];
}

const slopeOf = (first: Point, second: Point) => (second.price - first.price) / (second.time - first.time);

/** Moves a line's ends to times of the time scale, and cuts off the parts of the line outside of the scale. */
function snapLineToBars(points: readonly Point[], slots: Slots): Point[] | null {
  const [start, end] = points;
  const [first, last] = [slots[0], slots.at(-1)];
  if (!start || !first || !last || start.time > last.time) return null;
  if (!end) return start.time < first.time ? null : [{ time: nearest(slots, start.time), price: start.price }];
  if (end.time <= start.time || end.time < first.time) return null;
  const before = lastBarAt(slots, start.time);
  const from = slots[slots[before]?.time === start.time ? before : before + 1];
  const to = slots[lastBarAt(slots, end.time)];
  if (!from || !to || to.time <= from.time) return null;
  return [from, to].map(({ time }) => ({ time, price: priceOn([start, end], time) }));
}

/** Returns the time on the time scale that is nearest to `time`. If two are equally near, returns the earlier one. */
function nearest(slots: Slots, time: number): number {
  const at = lastBarAt(slots, time);
  const before = slots[at]?.time ?? 0;
  const after = slots[at + 1]?.time ?? Number.POSITIVE_INFINITY;
  return after - time < time - before ? after : before;
}
