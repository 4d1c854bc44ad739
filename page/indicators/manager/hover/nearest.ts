import type { IndicatorThreshold } from "../../catalogue";
import { valueAt } from "../painting/lines";
import type { PaneView } from "../painting/pane-view";
import type { DrawnSlot } from "../slot-look";

/** In px. */
const REACH = 6;

/** What lies near the pointer: a slot with its value there, or a fixed level. */
export type Near = { distance: number } & ({ slot: DrawnSlot; value: number } | { threshold: IndicatorThreshold });

/** The nearest line, dot or level within reach; columns count only where nothing else does. */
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

/** Measured across the line, as a steep one runs far up between two bars. */
function toLine(exact: number, y: number, view: PaneView, { output }: DrawnSlot): number {
  const left = Math.floor(exact);
  const [from, to] = [view.y(valueAt(output, left)), view.y(valueAt(output, left + 1))];
  if (!Number.isFinite(from + to)) return Math.abs(y - (Number.isFinite(from) ? from : to));
  const onLine = from + (to - from) * (exact - left);
  return Math.abs(y - onLine) / Math.hypot(1, (to - from) / view.spacing);
}
