import type { IndicatorThreshold } from "../../catalogue";
import { valueAt } from "../painting/lines";
import type { PaneView } from "../painting/pane-view";
import type { DrawnSlot } from "../slot-look";

/** How far a line may be from the pointer to count as near, in px. */
const REACH = 6;

/** What is near the pointer: a line, column or dot of the indicator with its value there, or a fixed level. */
export type Near = { distance: number } & ({ slot: DrawnSlot; value: number } | { threshold: IndicatorThreshold });

/**
 * Returns the line, dot or level nearest to the pointer, within `REACH`. Returns a histogram column under the pointer
 * only if nothing else is that near.
 */
export function nearestTo(
  x: number,
  y: number,
  view: PaneView,
  slots: readonly DrawnSlot[],
  thresholds: readonly IndicatorThreshold[] = [],
): Near | null {
  let best: Near | null = null;
  const offer = (near: Near) => {
    if (near.distance <= (best?.distance ?? REACH)) best = near;
  };
  for (const slot of slots) {
    const exact = (x - view.x(0)) / view.spacing;
    const value = valueAt(slot.output, Math.round(exact));
    const distance = slot.kind === "columns" ? toColumn(y, view, value) : toLine(exact, y, view, slot);
    if (Number.isFinite(value)) offer({ distance, slot, value });
  }
  for (const threshold of thresholds) offer({ distance: Math.abs(y - view.y(threshold.value)), threshold });
  return best;
}

function toColumn(y: number, view: PaneView, value: number): number {
  const [top, zero] = [view.y(value), view.y(0)];
  return y >= Math.min(top, zero) && y <= Math.max(top, zero) ? REACH : Number.POSITIVE_INFINITY;
}

/** Returns the shortest distance to the line. The vertical distance would be far too large for a steep line. */
function toLine(exact: number, y: number, view: PaneView, { output }: DrawnSlot): number {
  const left = Math.floor(exact);
  const [from, to] = [view.y(valueAt(output, left)), view.y(valueAt(output, left + 1))];
  if (!Number.isFinite(from + to)) return Math.abs(y - (Number.isFinite(from) ? from : to));
  const onLine = from + (to - from) * (exact - left);
  return Math.abs(y - onLine) / Math.hypot(1, (to - from) / view.spacing);
}
