import type { Column, Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { number, slot } from "../parts";

export const parabolicSar: IndicatorDefinition = {
  id: "psar",
  label: "Parabolic SAR",
  shortName: "PSAR",
  category: "trend",
  description: "Trailing-Stop-Punkte mit beschleunigendem Faktor.",
  target: "overlay",
  style: "dots",
  slots: [slot("sar", "SAR", INDICATOR_COLOURS.sar, 2)],
  params: [
    number("accelStart", "Start", [0.01, 0.5], 0.01, 0.02),
    number("accelStep", "Step", [0.01, 0.5], 0.01, 0.02),
    number("accelMax", "Max", [0.05, 1], 0.05, 0.2),
  ],
  compute: (study, params) => ({
    sar: stopAndReverse(study, params.number("accelStart"), params.number("accelStep"), params.number("accelMax")),
  }),
};

/**
 * Returns a trailing stop for each bar. The stop follows the trend's highest or lowest price, and moves faster with
 * each new extreme. When the price reaches the stop, the trend changes its direction.
 */
function stopAndReverse(study: Study, start: number, step: number, fastest: number): Column {
  const { close, high, low } = study;
  // The trend after each bar: its direction, its extreme price and the speed of the stop.
  const isLong: boolean[] = [];
  const extremes: number[] = [];
  const paces: number[] = [];

  return study.column((at, own) => {
    if (at === 0) return Number.NaN;
    let stop = own(at - 1);
    let long = isLong[at - 1] ?? false;
    let extreme = extremes[at - 1] ?? Number.NaN;
    let pace = paces[at - 1] ?? start;
    let reversed = at === 1;
    if (at === 1) {
      long = close(1) > close(0);
      extreme = long ? high(1) : low(1);
      stop = long ? low(0) : high(0);
    }
    stop += pace * (extreme - stop);
    if (long ? stop > low(at) : stop < high(at)) {
      stop = long ? Math.max(high(at), extreme) : Math.min(low(at), extreme);
      long = !long;
      extreme = long ? high(at) : low(at);
      pace = start;
      reversed = true;
    }
    if (!reversed && (long ? high(at) > extreme : low(at) < extreme)) {
      extreme = long ? high(at) : low(at);
      pace = Math.min(pace + step, fastest);
    }
    const before = Math.max(0, at - 2);
    stop = long ? Math.min(stop, low(at - 1), low(before)) : Math.max(stop, high(at - 1), high(before));
    isLong[at] = long;
    extremes[at] = extreme;
    paces[at] = pace;
    return stop;
  });
}
