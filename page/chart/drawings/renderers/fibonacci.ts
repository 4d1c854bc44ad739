import { formatPercent } from "../../../ui/format";
import { hexToRgba } from "../../chart-look";
import { textBox } from "../../texts/paint-texts";
import { type Drawing, FIB_LEVELS_DEFAULT } from "../drawing";
import type { Pixel } from "../place-drawing";
import { bodyHit, DRAWING_HIT_TOLERANCE, endpointHandleHit } from "./hits";
import { drawEndHandles, LABEL_FONT, opacityOf, sharp, strokeLine, takePen } from "./paint";
import { type DrawingRenderer, MISS } from "./renderer";

/** The distance between a line and its label. It leaves room for the handle at the end of the line. */
const LABEL_GAP = 8;
const LABEL_HEIGHT = 12;

/** A drawing with Fibonacci levels. The first point is 0 %, the second point is 100 %. */
export const fibonacci: DrawingRenderer = {
  draw(canvas, points, state, size) {
    const [first, second] = points;
    if (!first || !second) return;
    const { drawing, selected } = state;
    const [left, right] = sides(first, second, drawing, size.width);
    const levels = levelsOf(drawing).toSorted((a, b) => a - b);
    const yOf = (level: number) => sharp(first.y + (second.y - first.y) * level);
    takePen(canvas, drawing, selected ? 2 : 1.5);
    const { lineWidth } = canvas;
    const opacity = opacityOf(drawing);

    if (drawing.fibFill)
      for (const [at, level] of levels.slice(1).entries()) {
        const y = yOf(levels[at] as number);
        canvas.fillStyle = hexToRgba(drawing.color, at % 2 === 0 ? 0.06 : 0.03);
        canvas.fillRect(left, y, right - left, yOf(level) - y);
      }

    for (const level of levels) {
      const y = yOf(level);
      canvas.globalAlpha = opacity * (isMain(level) ? 0.95 : 0.6);
      canvas.lineWidth = isMain(level) ? lineWidth + 0.5 : lineWidth;
      strokeLine(canvas, { x: left, y }, { x: right, y }, size);
    }

    drawEndHandles(canvas, points, state);
  },

  write(room, canvas, [first, second], { drawing, fmt, paper }) {
    const [from, to] = drawing.points;
    if (!first || !second || !from || !to) return;
    const { width } = room.ground;
    const [left, right] = sides(first, second, drawing, width);
    // An almost opaque background keeps the text readable over candles.
    const look = {
      font: LABEL_FONT,
      colour: drawing.color,
      opacity: opacityOf(drawing),
      plate: { colour: paper(), opacity: 0.85 },
    };
    const levels = levelsOf(drawing);
    // Write the main levels first, because there may not be enough room for the texts of all levels.
    for (const level of new Set([...levels.filter(isMain), ...levels])) {
      const price = fmt(from.price + (to.price - from.price) * level);
      const percent = formatPercent(level * 100);
      const text = drawing.fibExtendRight ? `${price} (${percent})` : `${percent} ${price}`;
      const place = { y: first.y + (second.y - first.y) * level, height: LABEL_HEIGHT };
      const beside = textBox(canvas, text, look, { ...place, x: right + LABEL_GAP - 4 });
      const atEdge = textBox(canvas, text, look, { ...place, x: width, align: "right" });
      // In a narrow chart, there is often no room beside a drawing that ends at the newest candles.
      room.write(text, look, [left < width && beside.right > width ? atEdge : beside]);
    }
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
