import { formatPrice } from "../../ui/format";
import { paperColour, quietly } from "../kit";
import type { TextRoom } from "../texts/text-room";
import type { Drawing } from "./drawing";
import { type ChartContext, drawingToPixels, type PaneSize, type Pixel } from "./place-drawing";
import { type DrawingHitResult, type DrawingRenderer, type DrawingState, MISS } from "./renderers/renderer";

export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * A drawing on one chart. Its position is calculated for each paint and each hit test, so it follows the chart. Errors
 * are ignored, because an error while painting would leave the rest of the frame unpainted.
 */
export class PlacedDrawing {
  readonly state: DrawingState;

  constructor(
    private readonly _context: ChartContext,
    drawing: Drawing,
    private readonly _renderer: DrawingRenderer,
  ) {
    this.state = {
      drawing,
      selected: false,
      hover: false,
      fmt: (price) => quietly(() => _context.series.priceFormatter().format(price)) ?? formatPrice(price, 2),
      paper: () => paperColour(_context.chart),
    };
  }

  paint(canvas: CanvasRenderingContext2D, size: PaneSize): void {
    const points = this._pixels();
    if (points.length > 0) quietly(() => this._renderer.draw(canvas, points, this.state, size));
  }

  write(room: TextRoom, canvas: CanvasRenderingContext2D): void {
    const { write } = this._renderer;
    const points = write ? this._pixels() : [];
    if (points.length > 0) quietly(() => write?.(room, canvas, points, this.state));
  }

  testHit(pointer: Pixel): DrawingHitResult {
    const points = this._pixels();
    const size = this._size();
    return (points.length > 0 && quietly(() => this._renderer.hit(pointer, points, this.state, size))) || MISS;
  }

  boundingBox(): Box | null {
    const points = this._pixels();
    const [first] = points;
    if (!first) return null;
    const { type } = this.state.drawing;
    const { width, height } = this._size();
    if (type === "horizontal") return { x: 0, y: first.y - 1, w: width, h: 2 };
    if (type === "vertical") return { x: first.x - 1, y: 0, w: 2, h: height };
    const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
    const [x, y] = [Math.min(...xs), Math.min(...ys)];
    const box = { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
    return Object.values(box).every(Number.isFinite) ? box : null;
  }

  private _size(): PaneSize {
    return { width: this._context.width(), height: this._context.height() };
  }

  private _pixels(): Pixel[] {
    return quietly(() => drawingToPixels(this._context, this.state.drawing)) ?? [];
  }
}
