import { decimalsOf } from "../../numbers";

/** Returns the smallest step for rounding lots: 0.01, or the broker's own step if that is smaller. */
export const finestLot = (step: number): number => (step > 0 && step < 0.01 ? step : 0.01);

/** Rounds lots to 0.01, or to the broker's volume step if that is smaller. A positive number never becomes 0. */
export function roundLots(lots: number, step = 0): number {
  if (!Number.isFinite(lots) || lots <= 0) return 0;
  const finest = finestLot(step);
  return Math.max(finest, Number((Math.round(lots / finest) * finest).toFixed(8)));
}

/** Rounds down to a whole number of steps, because a larger lot would risk more than the user wanted. */
export function floorToVolumeStep(value: number, step: number): number {
  if (!(step > 0)) return value;
  // Without the added 1e-9, a rounding error would turn 0.3 / 0.1 into two steps instead of three.
  return Number((Math.floor(value / step + 1e-9) * step).toFixed(Math.max(2, decimalsOf(step))));
}
