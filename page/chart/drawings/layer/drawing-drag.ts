import { SettingsStore } from "../../../state/settings-store";
import { effectiveMagnetMode } from "../../chart-look";
import type { Drawing, DrawingPoint } from "../drawing";
import { DrawingsStore } from "../drawings-store";
import { type Pixel, positionInBars, shiftPoint } from "../place-drawing";
import { pointDistance } from "../renderers/hits";
import type { Grip } from "../renderers/renderer";
import { lockAxis } from "./constraints";
import { DRAG_THRESHOLD_PX } from "./drawing-maker";
import type { DrawingSheet } from "./drawing-sheet";
import type { Hand } from "./hand";

interface DragStart {
  sheet: DrawingSheet;
  drawing: Drawing;
  /** The handle that the user drags, or null for the whole drawing. */
  grip: Grip | null;
  hand: Hand;
  /** If set, the drag moves a copy instead of the drawing. The copy belongs to the panel with this id. */
  copyTo: string | null;
}

/** A drag of a drawing or of one of its handles. The whole drag is a single undo step. */
export class DrawingDrag {
  private _id: string | null = null;
  /**
   * The position of the first point at the start of the drag. With it, the drawing stays under the pointer, even if
   * live prices move the chart's scale.
   */
  private readonly _from: Pixel | null;
  /** The redo steps from before the drag. They are restored if the drag is cancelled. */
  private readonly _redo = DrawingsStore.getState().zukunft;

  constructor(private readonly _start: DragStart) {
    const [first] = _start.drawing.points;
    this._from = first ? _start.sheet.pixelOf(first) : null;
  }

  move(hand: Hand): void {
    const { drawing, hand: start } = this._start;
    if (hand.id !== start.id) return;
    if (!this._id && pointDistance(start.at, hand.at) < DRAG_THRESHOLD_PX) return;
    const points = this._start.grip ? this._reshaped(hand, this._start.grip) : this._moved(hand);
    if (!points) return;
    this._id ??= this._take(drawing);
    DrawingsStore.getState().updateDrawing(this._id, { points }, { verlauf: false });
  }

  /** Cancels the drag, and restores the drawings as they were before the drag. */
  giveBack(): void {
    if (this._id) {
      DrawingsStore.getState().rueckgaengig();
      // Restore the redo steps only if the undo had an effect. If drawings from the server arrived during the drag, all
      // undo steps were deleted.
      DrawingsStore.setState(({ zukunft }) => (zukunft.length > 0 ? { zukunft: this._redo } : {}));
    }
    this._id = null;
  }

  private _take(drawing: Drawing): string {
    const { copyTo } = this._start;
    const { addDrawing, merkeVerlauf } = DrawingsStore.getState();
    if (copyTo) {
      const { id: _, createdAt: __, ...copy } = drawing;
      return addDrawing({ ...copy, panelId: copyTo, locked: false });
    }
    merkeVerlauf();
    return drawing.id;
  }

  private _moved(hand: Hand): DrawingPoint[] | null {
    const { sheet, drawing, hand: start, copyTo } = this._start;
    const { type, points } = drawing;
    const [first] = points;
    if (!first) return null;
    const way = { x: hand.at.x - start.at.x, y: hand.at.y - start.at.y };
    const { x, y } = hand.shift ? lockAxis(way) : way;
    // The modifier key reverses the magnet, but not while the key is used for copying.
    const magnet = magnetFor({ ...hand, modifier: hand.modifier && !copyTo });
    if (type === "horizontal" || type === "vertical") {
      const to = sheet.pointAt({ x: start.at.x + x, y: start.at.y + y }, magnet)?.punkt;
      return to ? [type === "horizontal" ? { ...first, price: to.price } : { ...first, time: to.time }] : null;
    }
    const from = this._from;
    const snapped = from && sheet.pointAt({ x: from.x + x, y: from.y + y }, magnet);
    if (!snapped) return null;
    const [before, after] = [first, snapped.punkt].map(({ time }) => positionInBars(sheet.context, time));
    if (typeof before !== "number" || typeof after !== "number") return null;
    // Move by whole bars, so that a point that lies between two bars of this timeframe stays between two bars. But if
    // the magnet has moved the point to a bar, move the point exactly there.
    const bars = snapped.gefangen ? after - before : x === 0 ? 0 : after - Math.round(before);
    const price = y === 0 && !snapped.gefangen ? 0 : snapped.punkt.price - first.price;
    return points.map((point) => shiftPoint(sheet.context, point, bars, price));
  }

  private _reshaped(hand: Hand, grip: Grip): DrawingPoint[] | null {
    const { sheet, drawing } = this._start;
    const { zeit, preis } = grip;
    const { type, points } = drawing;
    const opposite = opposed(points, grip);
    const isBound = hand.shift && opposite;
    const snapped = isBound
      ? sheet.constrainedPointAt(hand.at, opposite, type)
      : sheet.pointAt(hand.at, magnetFor(hand));
    if (!snapped) return null;
    const { time, price } = snapped.punkt;
    return points.map((point, at) => ({
      time: at === zeit ? time : point.time,
      price: at === preis ? price : point.price,
    }));
  }
}

/**
 * Returns the corner or end that is opposite the dragged handle and doesn't move. Returns null if the handle belongs to
 * an edge.
 */
function opposed(points: readonly DrawingPoint[], { zeit, preis }: Grip): DrawingPoint | null {
  if (zeit === null || preis === null) return null;
  const [other, level] = [points[1 - zeit], points[1 - preis]];
  return other && level ? { time: other.time, price: level.price } : null;
}

const magnetFor = ({ shift, modifier }: Hand) =>
  shift ? "aus" : effectiveMagnetMode(SettingsStore.getState().magnetModus, modifier);
