import type { SlotInView } from "./slot-look";

export interface ValueRange {
  minValue: number;
  maxValue: number;
}

/** Returns the lowest and the highest value in view, or null if there are no values. */
export function valuesInView(slots: readonly SlotInView[]): ValueRange | null {
  let minValue = Number.POSITIVE_INFINITY;
  let maxValue = Number.NEGATIVE_INFINITY;
  for (const { values, kind } of slots) {
    for (const value of values) {
      if (value < minValue) minValue = value;
      if (value > maxValue) maxValue = value;
    }
    // Columns start at zero, so the range must include zero.
    if (kind === "columns") minValue = Math.min(minValue, 0);
    if (kind === "columns") maxValue = Math.max(maxValue, 0);
  }
  return Number.isFinite(maxValue - minValue) ? { minValue, maxValue } : null;
}
