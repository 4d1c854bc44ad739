import { valueAt } from "./painting/lines";
import type { BarPlaces } from "./painting/pane-view";
import type { DrawnSlot } from "./slot-look";

export interface ValueRange {
  minValue: number;
  maxValue: number;
}

/** From the lowest to the highest value in view; null when there is none. */
export function valuesInView(slots: readonly DrawnSlot[], places: BarPlaces): ValueRange | null {
  let [minValue, maxValue] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { output, kind } of slots) {
    for (let place = places.first; place <= places.last; place++) {
      const value = valueAt(output, place);
      if (!Number.isFinite(value)) continue;
      if (value < minValue) minValue = value;
      if (value > maxValue) maxValue = value;
      // Columns stand on zero.
      if (kind === "columns") [minValue, maxValue] = [Math.min(minValue, 0), Math.max(maxValue, 0)];
    }
  }
  return minValue <= maxValue ? { minValue, maxValue } : null;
}
