/** Writes over a rim in the colour of the chart, so that it can be read on candles too. */
export function writeWithHalo(context: CanvasRenderingContext2D, text: string, x: number, y: number, halo: string) {
  context.save();
  context.setLineDash([]);
  context.lineJoin = "round";
  context.lineWidth = 3;
  context.strokeStyle = halo;
  context.strokeText(text, x, y);
  context.restore();
  context.fillText(text, x, y);
}
