import { decimalsOf } from "../../numbers";

/** The finest volume that a lot is rounded to: a hundredth, or the step of a broker who takes less. */
export const finestLot = (step: number): number => (step > 0 && step < 0.01 ? step : 0.01);

/** The lot a user typed, as it is sent. */
export function roundLots(lots: number, step = 0): number {
  if (!Number.isFinite(lots) || lots <= 0) return 0;
  const finest = finestLot(step);
  return Math.max(finest, Number((Math.round(lots / finest) * finest).toFixed(8)));
}

/** Down to a whole number of steps: a lot rounded up would risk more than was asked. */
export function floorToVolumeStep(value: number, step: number): number {
  if (!(step > 0)) return value;
  // Without the addend 0.3 / 0.1 would fall to the step below.
  return Number((Math.floor(value / step + 1e-9) * step).toFixed(Math.max(2, decimalsOf(step))));
}
