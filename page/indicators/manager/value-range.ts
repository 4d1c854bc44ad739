import { valueAt } from "./painting/lines";
import type { BarPlaces } from "./painting/pane-view";
import type { DrawnSlot } from "./slot-look";

export interface ValueRange {
  minValue: number;
  maxValue: number;
}

/** From the lowest to the highest value in view; null when there is none. */
export function valuesInView(slots: readonly DrawnSlot[], places: BarPlaces): ValueRange | null {
  let minValue = Number.POSITIVE_INFINITY;
  let maxValue = Number.NEGATIVE_INFINITY;
  for (const { output, kind } of slots) {
    for (let place = places.first; place <= places.last; place++) {
      const value = valueAt(output, place);
      if (value < minValue) minValue = value;
      if (value > maxValue) maxValue = value;
    }
    // Columns stand on zero.
    if (kind === "columns") minValue = Math.min(minValue, 0);
    if (kind === "columns") maxValue = Math.max(maxValue, 0);
  }
  return Number.isFinite(maxValue - minValue) ? { minValue, maxValue } : null;
}
