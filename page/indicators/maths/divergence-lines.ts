import type { Column, Study } from "../../feeds/maths/study";

interface Divergence {
  /** Whether the lines connect highs or lows of the indicator's curve (`wave`). */
  between: "highs" | "lows";
  wave: Column;
  /** The price to compare with the wave, for example the high of each bar. */
  price: Column;
  /** A pivot is the highest or lowest value among this many bars on each side, so it is known this many bars later. */
  width: number;
  /** The smallest and the largest number of bars between the two pivots of a line. */
  distance: readonly [min: number, max: number];
  /** Returns true if a line may start at a pivot where the indicator's curve has this value. Default: every value. */
  startsAt?: (wave: number) => boolean;
}

/**
 * Returns lines on an indicator's curve `wave`, each between two neighbouring highs or lows (pivots) of the curve. A
 * line exists where the price reached a new extreme at the second pivot, but the curve didn't.
 */
export function divergenceLines(study: Study, divergence: Divergence) {
  const { between, wave, price, width, distance, startsAt = () => true } = divergence;
  const [minDistance, maxDistance] = distance;
  const sign = between === "highs" ? 1 : -1;

  const isPivot = (at: number) => {
    for (let step = 1; step <= width; step++)
      if (!(sign * wave(at - step) < sign * wave(at) && sign * wave(at + step) < sign * wave(at))) return false;
    return true;
  };
  const isDivergence = (from: number, to: number) =>
    to - from >= minDistance &&
    to - from <= maxDistance &&
    startsAt(wave(from)) &&
    sign * wave(to) < sign * wave(from) &&
    sign * price(to) > sign * price(from);

  // In these three columns, a pivot counts from the bar that confirms it: `width` bars after the pivot itself.
  const pivot = study.column((at, own) => (isPivot(at - width) ? at - width : own(at - 1)));
  const lineStart = study.column((at) => {
    const [from, to] = [pivot(at - 1), pivot(at)];
    return from !== to && isDivergence(from, to) ? from : Number.NaN;
  });
  const newestLine = study.column((at, own) => (Number.isNaN(lineStart(at)) ? own(at - 1) : at));

  const value: Column = (at) => {
    let line = newestLine(Math.min(study.last, at + width + maxDistance));
    for (; line - width >= at; line = newestLine(line - 1)) {
      const [from, to] = [lineStart(line), line - width];
      if (from <= at) return wave(from) + ((wave(to) - wave(from)) * (at - from)) / (to - from);
    }
    return Number.NaN;
  };
  return { value, reach: width + maxDistance };
}
