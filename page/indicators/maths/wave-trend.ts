import { ema, sma } from "../../feeds/maths/averages";
import type { Column, Study } from "../../feeds/maths/study";
import type { IndicatorParams } from "../definition";

/**
 * Calculates the WaveTrend indicator: how far the price is from its average, divided by its usual distance, and
 * smoothed. Returns the curve, its signal line and the difference between the two.
 */
export function waveTrend(study: Study, source: Column, params: IndicatorParams) {
  const [channel, average, signal] = [params.number("channel"), params.number("average"), params.number("signal")];
  const mean = ema(study, source, channel);
  const usualDistance = ema(study, (at) => Math.abs(source(at) - mean(at)), channel);
  const stretch: Column = (at) => (usualDistance(at) > 0 ? (source(at) - mean(at)) / (0.015 * usualDistance(at)) : 0);
  const wave = ema(study, stretch, average);
  const smoothed = sma(study, wave, signal);
  // Leave out the first values, because the averages start with zeros that distort them.
  const first = 2 * channel + average;
  const wt1: Column = (at) => (at >= first ? wave(at) : Number.NaN);
  const wt2: Column = (at) => (at >= first ? smoothed(at) : Number.NaN);
  return { wt1, wt2, histogram: (at: number) => wt1(at) - wt2(at) };
}
