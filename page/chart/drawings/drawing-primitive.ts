import type { IPrimitivePaneRenderer, IPrimitivePaneView, ISeriesPrimitive, Time } from "lightweight-charts";
import type { Drawing } from "./drawing";
import type { ChartContext, PaneSize } from "./place-drawing";
import { PlacedDrawing } from "./placed-drawing";
import { type DrawShape, MISS } from "./renderers/renderer";

/** Paints shapes in front of the candles of the series that this object is attached to. Coordinates are in CSS px. */
export class SeriesPainter implements ISeriesPrimitive<Time> {
  private readonly _views: readonly IPrimitivePaneView[];
  private _requestUpdate: (() => void) | null = null;

  constructor(paint: (canvas: CanvasRenderingContext2D, size: PaneSize) => void) {
    const renderer: IPrimitivePaneRenderer = {
      draw: (target) => target.useMediaCoordinateSpace(({ context, mediaSize }) => paint(context, mediaSize)),
    };
    this._views = [{ zOrder: () => "normal", renderer: () => renderer }];
  }

  attached({ requestUpdate }: { requestUpdate: () => void }): void {
    this._requestUpdate = requestUpdate;
  }

  detached(): void {
    this._requestUpdate = null;
  }

  paneViews(): readonly IPrimitivePaneView[] {
    return this._views;
  }

  requestUpdate(): void {
    this._requestUpdate?.();
  }
}

/** A single drawing that the user can't select or move. */
export class DrawingPrimitive extends SeriesPainter {
  private readonly _placed: PlacedDrawing;

  constructor(context: ChartContext, drawing: Drawing, draw: DrawShape) {
    const placed = new PlacedDrawing(context, drawing, { draw, hit: () => MISS });
    super((canvas, size) => placed.paint(canvas, size));
    this._placed = placed;
  }

  setDrawing(drawing: Drawing): void {
    this._placed.state.drawing = drawing;
    this.requestUpdate();
  }
}
