import type { Column, Study } from "../../feeds/maths/study";

interface Divergence {
  /** Between highs of the wave, or between its lows. */
  between: "highs" | "lows";
  wave: Column;
  /** What the price reached at a pivot of the wave. */
  price: Column;
  /** A pivot stands out from so many bars on both sides, and is known only after them. */
  width: number;
  /** How many bars the two pivots may lie apart. */
  distance: readonly [min: number, max: number];
  /** Where the first of them has to lie. */
  startsAt?: (wave: number) => boolean;
}

/** Lines from pivot to pivot of a wave where the price went further and the wave did not. */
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

  // All three go by the bar that confirms, not by the pivot itself.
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
