/** Paints the content of a canvas. `width` and `height` are in CSS pixels. */
export type Paint = (context: CanvasRenderingContext2D, width: number, height: number) => void;

/** Paints a canvas at the screen's full resolution, at most once per frame, and only while the canvas is in sight. */
export class SharpCanvas {
  private _canvas: HTMLCanvasElement | null = null;
  private _size = { width: 0, height: 0, deviceWidth: 0, deviceHeight: 0 };
  private _isInSight = false;
  private _frame = 0;

  constructor(private readonly _paint: Paint) {}

  attach(canvas: HTMLCanvasElement): () => void {
    this._canvas = canvas;
    const observer = new ResizeObserver(([entry]) => {
      const device = entry?.devicePixelContentBoxSize?.[0];
      const { clientWidth: width, clientHeight: height } = canvas;
      const deviceWidth = device?.inlineSize ?? Math.round(width * devicePixelRatio);
      const deviceHeight = device?.blockSize ?? Math.round(height * devicePixelRatio);
      this._size = { width, height, deviceWidth, deviceHeight };
      this.redraw();
    });
    // Observe the size in device pixels, so that the canvas is also repainted when the screen's scale changes.
    observer.observe(canvas, { box: "device-pixel-content-box" });
    return () => {
      observer.disconnect();
      cancelAnimationFrame(this._frame);
      this._frame = 0;
      this._canvas = null;
    };
  }

  setInSight(isInSight: boolean): void {
    this._isInSight = isInSight;
    this.redraw();
  }

  /** Repaints the canvas in the next frame. Does nothing while the canvas is out of sight. */
  redraw(): void {
    if (this._frame === 0 && this._canvas && this._isInSight) this._frame = requestAnimationFrame(() => this._draw());
  }

  private _draw(): void {
    this._frame = 0;
    const { _canvas: canvas } = this;
    const { width, height, deviceWidth, deviceHeight } = this._size;
    const context = canvas?.getContext("2d");
    if (!canvas || !context || width === 0 || height === 0) return;
    if (canvas.width !== deviceWidth) canvas.width = deviceWidth;
    if (canvas.height !== deviceHeight) canvas.height = deviceHeight;
    context.setTransform(deviceWidth / width, 0, 0, deviceHeight / height, 0, 0);
    context.clearRect(0, 0, width, height);
    this._paint(context, width, height);
  }
}
