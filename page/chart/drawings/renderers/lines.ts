import { textBox } from "../../texts/paint-texts";
import type { Pixel } from "../place-drawing";
import { extendedEnds, horizontalHit, pointDistance, rayFarEnd, rayHit, segmentHit, verticalHit } from "./hits";
import { drawEndHandles, LABEL_FONT, sharp, strokeLine, takePen } from "./paint";
import type { DrawingRenderer } from "./renderer";

export const horizontal: DrawingRenderer = {
  hit: horizontalHit,
  draw(canvas, [line], { drawing, selected }, size) {
    if (!line) return;
    const y = sharp(line.y);
    takePen(canvas, drawing, selected ? 2.5 : 1.5);
    strokeLine(canvas, { x: 0, y }, { x: size.width, y }, size);
  },
  write(room, canvas, [line], { drawing, fmt }) {
    const point = drawing.points[0];
    if (!line || !point) return;
    const look = { font: `bold ${LABEL_FONT}`, colour: "#0a0d12", plate: { colour: drawing.color } };
    const text = fmt(point.price);
    const place = { x: room.ground.width - 4, align: "right", y: line.y, height: 18 } as const;
    // Offer a second place further to the left, because the label of an order can be at the first place.
    const box = textBox(canvas, text, look, place);
    room.write(text, look, [box, { ...box, left: box.left - 200, right: box.right - 200 }]);
  },
};

export const vertical: DrawingRenderer = {
  hit: verticalHit,
  draw(canvas, [line], { drawing, selected }, size) {
    if (!line) return;
    const x = sharp(line.x);
    takePen(canvas, drawing, selected ? 2.5 : 1.5);
    strokeLine(canvas, { x, y: 0 }, { x, y: size.height }, size);
  },
};

export const trendline: DrawingRenderer = {
  hit: segmentHit,
  draw(canvas, points, state, size) {
    const [first, second] = points;
    if (!first || !second) return;
    const { drawing, selected } = state;
    takePen(canvas, drawing, 2);
    if (selected) canvas.lineWidth += 1;
    strokeLine(canvas, ...extendedEnds(first, second, drawing, size.width), size);
    drawEndHandles(canvas, points, state);
  },
};

export const ray: DrawingRenderer = {
  hit: rayHit,
  draw(canvas, points, state, size) {
    const [first, second] = points;
    if (!first || !second) return;
    takePen(canvas, state.drawing, state.selected ? 3 : 2);
    strokeLine(canvas, first, rayFarEnd(first, second, size.width), size);
    drawEndHandles(canvas, points, state);
  },
};

const HEAD_MAX = 14;
const HEAD_ANGLE = (25 * Math.PI) / 180;

export const arrow: DrawingRenderer = {
  hit: segmentHit,
  draw(canvas, points, state, size) {
    const [first, second] = points;
    if (!first || !second) return;
    takePen(canvas, state.drawing, state.selected ? 3 : 2);
    canvas.lineCap = "round";
    strokeLine(canvas, first, second, size);
    canvas.setLineDash([]);
    for (const end of headEnds(first, second)) strokeLine(canvas, second, end, size);
    drawEndHandles(canvas, points, state);
  },
};

function headEnds(from: Pixel, to: Pixel): Pixel[] {
  const length = Math.min(HEAD_MAX, 0.35 * pointDistance(from, to));
  const direction = Math.atan2(to.y - from.y, to.x - from.x);
  return [direction - HEAD_ANGLE, direction + HEAD_ANGLE].map((angle) => ({
    x: to.x - length * Math.cos(angle),
    y: to.y - length * Math.sin(angle),
  }));
}
