import type { MagnetMode } from "../../../state/settings-store";
import type { Candle } from "../../../state/types";
import { quietly } from "../../kit";
import { textsOf } from "../../texts/chart-texts";
import type { Drawing, DrawingPoint, DrawingType } from "../drawing";
import { SeriesPainter } from "../drawing-primitive";
import { type ChartContext, type Pixel, pixelToPoint, pointToPixel } from "../place-drawing";
import { type Box, PlacedDrawing } from "../placed-drawing";
import { drawingRendererFor } from "../renderers";
import { type DrawingHitResult, MISS } from "../renderers/renderer";
import { constrainSquare, snapAngle } from "./constraints";
import { magnetSnap, type Snapped } from "./magnet";

export interface Found {
  drawing: Drawing;
  hit: DrawingHitResult & { hit: true };
}

/**
 * The drawings on one chart. Paints them, finds the drawing under the pointer, and returns the time and price at the
 * pointer's position.
 */
export class DrawingSheet {
  /** The visible drawings. Later ones are painted on top. */
  private _shown: PlacedDrawing[] = [];
  private _preview: PlacedDrawing | null = null;
  private readonly _endTexts: () => void;
  // Use one painter for all drawings, because each painter saves and restores the canvas, which is slower than painting
  // a few lines.
  private readonly _painter = new SeriesPainter((canvas, size) => {
    for (const placed of this._shown) placed.paint(canvas, size);
    this._preview?.paint(canvas, size);
  });

  constructor(
    readonly context: ChartContext,
    private readonly _bars: () => readonly Candle[],
  ) {
    quietly(() => context.series.attachPrimitive(this._painter));
    this._endTexts = textsOf(context.series).add("drawn", (room, pane) => {
      for (const placed of [...this._shown, ...(this._preview ? [this._preview] : [])])
        placed.write(room, pane.context);
    });
  }

  show(drawings: readonly Drawing[], selectedId: string | null): void {
    const before = new Map(this._shown.map((placed) => [placed.state.drawing.id, placed]));
    this._shown = drawings.map((drawing) => {
      const placed = before.get(drawing.id) ?? this._place(drawing);
      placed.state.drawing = drawing;
      placed.state.selected = drawing.id === selectedId;
      return placed;
    });
    this._painter.requestUpdate();
  }

  hover(id: string | null): void {
    let isOther = false;
    for (const { state } of this._shown) {
      const hover = state.drawing.id === id;
      isOther ||= hover !== state.hover;
      state.hover = hover;
    }
    if (isOther) this._painter.requestUpdate();
  }

  /** Shows an unfinished drawing. Null removes it. */
  preview(drawing: Drawing | null): void {
    if (!drawing && !this._preview) return;
    this._preview = drawing && this._place(drawing);
    if (this._preview) this._preview.state.selected = true;
    this._painter.requestUpdate();
  }

  detach(): void {
    this._endTexts();
    quietly(() => this.context.series.detachPrimitive(this._painter));
  }

  isInPane({ x, y }: Pixel): boolean {
    return x >= 0 && x <= this.context.width() && y >= 0 && y <= this.context.height();
  }

  /**
   * Returns the topmost drawing under the pointer. But if the pointer is on a handle of the selected drawing, returns
   * the selected drawing.
   */
  find(pointer: Pixel): Found | null {
    if (!this.isInPane(pointer)) return null;
    let found: Found | null = null;
    for (const placed of this._shown.toReversed()) {
      const { drawing, selected } = placed.state;
      const hit: DrawingHitResult = found && !selected ? MISS : placed.testHit(pointer);
      if (hit.hit && (!found || hit.griff)) found = { drawing, hit };
    }
    return found;
  }

  has(id: string): boolean {
    return this._of(id) !== undefined;
  }

  boxOf(id: string): Box | null {
    return this._of(id)?.boundingBox() ?? null;
  }

  /** Returns null if the chart has no bars or was removed. */
  pointAt(pointer: Pixel, magnet: MagnetMode): Snapped | null {
    const punkt = quietly(() => pixelToPoint(this.context, pointer));
    if (!punkt) return null;
    const { series, ahead } = this.context;
    return magnetSnap(punkt, this._bars(), magnet, (price) => series.priceToCoordinate(price), ahead());
  }

  /**
   * Like `pointAt`, but for when Shift is held. `anchor` is the drawing's other point, which doesn't move. The line
   * between both points becomes horizontal, vertical or diagonal, and a rectangle becomes a square.
   */
  constrainedPointAt(pointer: Pixel, anchor: DrawingPoint, type: DrawingType): Snapped | null {
    const from = this.pixelOf(anchor);
    if (!from) return this.pointAt(pointer, "aus");
    const place = (type === "rectangle" ? constrainSquare : snapAngle)(from, pointer);
    const snapped = this.pointAt(place, "aus");
    if (!snapped) return null;
    // If the line is vertical or horizontal, copy the time or price of `anchor`, so that no rounding error makes the
    // line slightly slanted.
    const time = place.x === from.x ? anchor.time : snapped.punkt.time;
    const price = place.y === from.y ? anchor.price : snapped.punkt.price;
    return { punkt: { time, price }, gefangen: false };
  }

  pixelOf(point: DrawingPoint): Pixel | null {
    return quietly(() => pointToPixel(this.context, point)) ?? null;
  }

  private _of(id: string): PlacedDrawing | undefined {
    return this._shown.find(({ state }) => state.drawing.id === id);
  }

  private _place(drawing: Drawing): PlacedDrawing {
    return new PlacedDrawing(this.context, drawing, drawingRendererFor(drawing.type));
  }
}
