import { SettingsStore } from "../../../state/settings-store";
import { ChartToolsStore } from "../../../state/workspace/chart-tools-store";
import { effectiveMagnetMode } from "../../chart-look";
import { DRAWING_DEFAULT_COLORS, type DrawingPoint, type DrawingType, drawingPointCount } from "../drawing";
import { DrawingsStore } from "../drawings-store";
import type { Pixel } from "../place-drawing";
import { pointDistance } from "../renderers/hits";
import type { DrawingSheet } from "./drawing-sheet";
import { type Hand, withKeys } from "./hand";
import type { Snapped } from "./magnet";

/** A shorter move counts as a click, because the pointer often moves a little during a click. */
export const DRAG_THRESHOLD_PX = 3;

interface Begun {
  type: DrawingType;
  start: DrawingPoint;
  /** The press that has set the first point. Null after its release; then the next click sets the second point. */
  pressed: Hand | null;
  moved: boolean;
}

interface Owner {
  panelId: string;
  symbol: string;
  sheet(): DrawingSheet | null;
  /** Shows where the next click would set a point. Null hides the mark. */
  mark(place: Pixel | null, isCaught: boolean): void;
  /** Called with true when the first of two points is set, and with false when the drawing is complete or dropped. */
  making(isHalfMade: boolean): void;
}

/** The instance that has an unfinished drawing, if any. Escape or a press on another chart removes this drawing. */
let busy: DrawingMaker | null = null;

export function dropHalfMade(): boolean {
  const was = busy;
  was?.cancel();
  return was !== null;
}

/** Creates drawings with the active tool. The user sets the two points of a line by dragging, or by clicking twice. */
export class DrawingMaker {
  private _begun: Begun | null = null;
  private _last: Hand | null = null;

  constructor(private readonly _owner: Owner) {}

  press(hand: Hand): void {
    const type = ChartToolsStore.getState().drawingTool;
    if (type === "none" || this._begun?.pressed) return;
    if (this._begun) {
      this._finish(hand);
      return;
    }
    const first = this._pointAt(hand)?.punkt;
    if (!first) return;
    dropHalfMade();
    if (drawingPointCount(type) === 1) {
      this._add(type, [first]);
      return;
    }
    busy = this;
    this._begun = { type, start: first, pressed: hand, moved: false };
    this._owner.making(true);
    this._preview(first);
  }

  move(hand: Hand): void {
    const begun = this._begun;
    if (begun?.pressed && begun.pressed.id !== hand.id) return;
    this._last = hand;
    if (begun?.pressed && pointDistance(begun.pressed.at, hand.at) >= DRAG_THRESHOLD_PX) begun.moved = true;
    const snapped = this._pointAt(hand);
    if (begun && snapped) this._preview(snapped.punkt);
    this._mark(snapped);
  }

  release(hand: Hand): void {
    const begun = this._begun;
    if (begun?.pressed?.id !== hand.id) return;
    begun.pressed = null;
    if (begun.moved) this._finish(hand);
  }

  /** Updates the preview when a key changes the effect of the magnet, even if the pointer doesn't move. */
  keysChanged(event: KeyboardEvent): void {
    if (this._last) this.move(withKeys(this._last, event));
  }

  leave(): void {
    this._last = null;
    if (!this._begun) this._owner.mark(null, false);
  }

  cancel(): void {
    this._begun = null;
    if (busy === this) busy = null;
    this._owner.making(false);
    this._owner.sheet()?.preview(null);
  }

  /**
   * Sets the second point and adds the drawing. Does nothing if both points are at the same place, because the drawing
   * would be invisible.
   */
  private _finish(hand: Hand): void {
    const end = this._pointAt(hand)?.punkt;
    const begun = this._begun;
    if (!begun || !end) return;
    const from = this._owner.sheet()?.pixelOf(begun.start);
    const to = this._owner.sheet()?.pixelOf(end);
    if (!from || !to || pointDistance(from, to) < DRAG_THRESHOLD_PX) return;
    this.cancel();
    this._add(begun.type, [begun.start, end]);
  }

  private _add(type: DrawingType, points: DrawingPoint[]): void {
    const { panelId, symbol } = this._owner;
    DrawingsStore.getState().addDrawing({ type, panelId, symbol, points, color: DRAWING_DEFAULT_COLORS[type] });
    ChartToolsStore.getState().zeichnenFertig();
  }

  private _pointAt({ at, shift, modifier }: Hand): Snapped | null {
    const sheet = this._owner.sheet();
    if (!sheet) return null;
    if (this._begun && shift) return sheet.constrainedPointAt(at, this._begun.start, this._begun.type);
    return sheet.pointAt(at, effectiveMagnetMode(SettingsStore.getState().magnetModus, modifier));
  }

  private _preview(end: DrawingPoint): void {
    if (!this._begun) return;
    const { type, start } = this._begun;
    const { panelId, symbol } = this._owner;
    const color = DRAWING_DEFAULT_COLORS[type];
    const drawing = { id: "__preview__", type, panelId, symbol, points: [start, end], color, createdAt: 0 };
    this._owner.sheet()?.preview(drawing);
  }

  private _mark(snapped: Snapped | null): void {
    const place = snapped && this._owner.sheet()?.pixelOf(snapped.punkt);
    this._owner.mark(place ?? null, snapped?.gefangen ?? false);
  }
}
