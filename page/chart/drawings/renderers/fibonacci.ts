import { type Drawing, FIB_LEVELS_DEFAULT } from "../drawing";
import type { Pixel } from "../place-drawing";
import { bodyHit, DRAWING_HIT_TOLERANCE, endpointHandleHit } from "./hits";
import { drawEndHandles, LABEL_FONT, opacityOf, sharp, strokeLine, takePen, withAlpha } from "./paint";
import { type DrawingRenderer, MISS } from "./renderer";

/** The handle at the end takes some of it. */
const LABEL_GAP = 8;
const LABEL_HEIGHT = 11;

/** The first point is 0 %, the second 100 %. */
export const fibonacci: DrawingRenderer = {
  draw(canvas, points, state, size) {
    const [first, second] = points;
    const [from, to] = state.drawing.points;
    if (!first || !second || !from || !to) return;
    const { drawing, selected, fmt, paper } = state;
    const [left, right] = sides(first, second, drawing, size.width);
    const levels = levelsOf(drawing).toSorted((a, b) => a - b);
    const yOf = (level: number) => sharp(first.y + (second.y - first.y) * level);
    takePen(canvas, drawing, selected ? 2 : 1.5);
    const { lineWidth } = canvas;
    const opacity = opacityOf(drawing);

    if (drawing.fibFill)
      for (const [at, level] of levels.slice(1).entries()) {
        const y = yOf(levels[at] as number);
        canvas.fillStyle = withAlpha(drawing.color, at % 2 === 0 ? 0.06 : 0.03);
        canvas.fillRect(left, y, right - left, yOf(level) - y);
      }

    for (const level of levels) {
      const y = yOf(level);
      canvas.globalAlpha = opacity * (isMain(level) ? 0.95 : 0.6);
      canvas.lineWidth = isMain(level) ? lineWidth + 0.5 : lineWidth;
      strokeLine(canvas, { x: left, y }, { x: right, y }, size);
    }

    canvas.globalAlpha = opacity;
    canvas.font = LABEL_FONT;
    canvas.textBaseline = "middle";
    const plate = withAlpha(paper(), 0.85);
    const written: number[] = [];
    for (const level of [...levels.filter(isMain), ...levels]) {
      const y = yOf(level);
      // Seen from afar the levels stand closer than words can.
      if (written.some((other) => Math.abs(other - y) < LABEL_HEIGHT)) continue;
      written.push(y);
      const price = fmt(from.price + (to.price - from.price) * level);
      const percent = `${(level * 100).toFixed(1)}%`;
      const text = drawing.fibExtendRight ? `${price} (${percent})` : `${percent} ${price}`;
      const { width } = canvas.measureText(text);
      const x = drawing.fibExtendRight ? size.width - width - 3 : right + LABEL_GAP;
      // Candles run through the words.
      canvas.fillStyle = plate;
      canvas.fillRect(x - 3, y - 7, width + 6, 14);
      canvas.fillStyle = drawing.color;
      canvas.fillText(text, x, y);
    }
    drawEndHandles(canvas, points, state);
  },

  hit(pointer, [first, second], { drawing }, { width }) {
    if (!first || !second) return MISS;
    const handle = endpointHandleHit(pointer, first, second);
    if (handle) return handle;
    const [left, right] = sides(first, second, drawing, width);
    const isNear = (level: number) =>
      Math.abs(pointer.y - (first.y + (second.y - first.y) * level)) <= DRAWING_HIT_TOLERANCE;
    const isHit = pointer.x >= left - 4 && pointer.x <= right + 4 && levelsOf(drawing).some(isNear);
    return isHit ? bodyHit("move") : MISS;
  },
};

const isMain = (level: number) => level === 0 || level === 0.5 || level === 1;
const levelsOf = ({ fibLevels }: Drawing) => fibLevels ?? FIB_LEVELS_DEFAULT;

function sides(first: Pixel, second: Pixel, { fibExtendRight }: Drawing, paneWidth: number): [number, number] {
  const right = Math.max(first.x, second.x);
  return [Math.min(first.x, second.x), fibExtendRight ? Math.max(right, paneWidth) : right];
}
