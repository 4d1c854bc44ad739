import type {
  IPrimitivePaneRenderer,
  IPrimitivePaneView,
  ISeriesPrimitive,
  ISeriesPrimitiveAxisView,
  PrimitivePaneViewZOrder,
  Time,
} from "lightweight-charts";

type Target = Parameters<IPrimitivePaneRenderer["draw"]>[0];
type Paint = (context: CanvasRenderingContext2D, size: { width: number; height: number }) => void;

/** Paints on the series that it is attached to: behind all series, with its own, and over all. */
export class Layer implements ISeriesPrimitive<Time> {
  private readonly _views: readonly IPrimitivePaneView[];
  private _redraw: (() => void) | null = null;

  constructor(
    paints: Partial<Record<PrimitivePaneViewZOrder, Paint>>,
    private readonly _axisLabels: readonly ISeriesPrimitiveAxisView[],
  ) {
    this._views = Object.entries(paints).map(([zOrder, paint]) => {
      const renderer = { draw: (target: Target) => draw(target, paint) };
      return { zOrder: () => zOrder as PrimitivePaneViewZOrder, renderer: () => renderer };
    });
  }

  attached({ requestUpdate }: { requestUpdate: () => void }): void {
    this._redraw = requestUpdate;
  }

  detached(): void {
    this._redraw = null;
  }

  paneViews(): readonly IPrimitivePaneView[] {
    return this._views;
  }

  priceAxisViews(): readonly ISeriesPrimitiveAxisView[] {
    return this._axisLabels;
  }

  redraw(): void {
    this._redraw?.();
  }
}

function draw(target: Target, paint: Paint): void {
  target.useMediaCoordinateSpace(({ context, mediaSize }) => {
    context.save();
    try {
      paint(context, mediaSize);
    } catch (error) {
      // Thrown on, it would leave the rest of the frame unpainted.
      console.error("[indicators] an indicator could not be painted:", error);
    }
    context.restore();
  });
}
