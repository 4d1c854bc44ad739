import type { SlotOutput } from "../../catalogue";
import type { SlotInView } from "../slot-look";
import type { PaneView } from "./pane-view";

type Context = CanvasRenderingContext2D;

/**
 * If bars are less than this many px apart, several share a column of pixels. Points that the line already covers in
 * their column are then skipped.
 */
const DENSE = 0.5;

export function valueAt({ value, shift = 0 }: SlotOutput, place: number): number {
  return value(place - shift);
}

/** Draws a line, with a gap where values are missing and where a new period begins. */
export function paintLine(context: Context, view: PaneView, { values, output }: SlotInView): void {
  const { shift = 0, starts } = output;
  context.lineJoin = "round";
  context.beginPath();
  let isJoined = false;
  // For bars that share a column of pixels: the position of this column, and the range of y that the line already
  // covers in it.
  let column = Number.NaN;
  let low = 0;
  let high = 0;
  for (let place = view.first; place <= view.last; place++) {
    const value = values[place - view.first] as number;
    if (!Number.isFinite(value)) {
      isJoined = false;
      continue;
    }
    const x = view.x(place);
    const y = view.y(value);
    const isNew = !isJoined || starts?.(place - shift);
    isJoined = true;
    if (isNew) context.moveTo(x, y);
    else if (view.spacing >= DENSE) context.lineTo(x, y);
    else if (Math.round(x) !== column) {
      context.lineTo(x, y);
      column = Math.round(x);
      low = high = y;
    } else if (y < low || y > high) {
      context.lineTo(x, y);
      low = Math.min(low, y);
      high = Math.max(high, y);
    }
  }
  context.stroke();
}

export function paintColumns(context: Context, view: PaneView, { values, output }: SlotInView): void {
  const { shift = 0, colour } = output;
  const zero = view.y(0);
  const width = Math.max(1, Math.round(view.spacing * 0.8));
  for (let place = view.first; place <= view.last; place++) {
    const value = values[place - view.first] as number;
    if (!Number.isFinite(value)) continue;
    if (colour) context.fillStyle = colour(place - shift);
    const y = view.y(value);
    context.fillRect(Math.round(view.x(place) - width / 2), Math.min(y, zero), width, Math.max(1, Math.abs(y - zero)));
  }
}

export function paintDots(context: Context, view: PaneView, { values, output }: SlotInView, radius: number): void {
  const { shift = 0, colour } = output;
  for (let place = view.first; place <= view.last; place++) {
    const value = values[place - view.first] as number;
    if (!Number.isFinite(value)) continue;
    if (colour) context.fillStyle = colour(place - shift);
    context.beginPath();
    context.arc(view.x(place), view.y(value), radius, 0, 2 * Math.PI);
    context.fill();
  }
}
