/** Paints in CSS pixels. */
export type Paint = (context: CanvasRenderingContext2D, width: number, height: number) => void;

/** Keeps a canvas as sharp as the screen; it is painted at most once a frame, and never out of sight. */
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
    // Told in dots of the screen, it also hears of another scale.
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

  /** With the next frame. */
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
