/**
 * Keeps a painted picture, and paints it again only when something has changed. A chart is redrawn with each price, and
 * painting hundreds of small texts each time would be slow.
 */
export class KeptPicture {
  private _sheet: OffscreenCanvas | null = null;
  private _made: readonly unknown[] = [];

  /**
   * Draws the stored picture. Calls `paint` for a new picture only if the size or one of the `dependencies` has
   * changed. `width` and `height` are in CSS pixels.
   */
  paint(
    target: CanvasRenderingContext2D,
    width: number,
    height: number,
    dependencies: readonly unknown[],
    paint: (context: OffscreenCanvasRenderingContext2D) => void,
  ): void {
    const { a: dots } = target.getTransform();
    const [dotsWide, dotsHigh] = [Math.round(width * dots), Math.round(height * dots)];
    if (dotsWide === 0 || dotsHigh === 0) return;
    const made = [dots, dotsWide, dotsHigh, ...dependencies];
    if (!this._sheet || made.length !== this._made.length || made.some((part, at) => part !== this._made[at])) {
      this._sheet ??= new OffscreenCanvas(dotsWide, dotsHigh);
      // Setting the size also clears the canvas.
      Object.assign(this._sheet, { width: dotsWide, height: dotsHigh });
      const context = this._sheet.getContext("2d");
      if (!context) return;
      context.scale(dots, dots);
      this._made = [];
      paint(context);
      this._made = made;
    }
    target.save();
    target.resetTransform();
    target.drawImage(this._sheet, 0, 0);
    target.restore();
  }
}
