import type { Box } from "../../ui/box";
import { readableOn, TEXT_CONTRAST } from "../readable-colour";
import type { PlacedText, TextLook } from "./text-room";

type Context = CanvasRenderingContext2D;

const PADDING = 4;
/** The opacity of the background behind each text. It keeps the text readable over candles and lines. */
const PAPER_OPACITY = 0.75;

export interface TextPlace {
  /** The x coordinate of the box's left edge, middle or right edge: see `align`. */
  x: number;
  align?: "left" | "center" | "right";
  /** The y coordinate of the box's middle. */
  y: number;
  height: number;
}

/** Returns the box that a text needs, including its padding. */
export function textBox(
  context: Context,
  text: string,
  { font }: TextLook,
  { x, align = "left", y, height }: TextPlace,
): Box {
  context.font = font;
  const width = context.measureText(text).width + 2 * PADDING;
  const left = align === "left" ? x : align === "right" ? x - width : x - width / 2;
  return { left, right: left + width, top: y - height / 2, bottom: y + height / 2 };
}

/** Paints the texts. `paper` is the colour behind the candles. */
export function paintTexts(context: Context, texts: readonly PlacedText[], paper: string): void {
  context.textAlign = "left";
  context.textBaseline = "middle";
  context.lineJoin = "round";
  context.setLineDash([]);
  for (const { text, look, box } of texts) {
    const { font, colour, opacity = 1, plate = { colour: paper, opacity: PAPER_OPACITY } } = look;
    const [x, y] = [Math.round(box.left), Math.round(box.top)];
    const [width, height] = [Math.round(box.right - box.left), Math.round(box.bottom - box.top)];
    context.font = font;
    context.globalAlpha = opacity * (plate.opacity ?? 1);
    context.fillStyle = plate.colour;
    context.fillRect(x, y, width, height);
    context.globalAlpha = opacity;
    if (plate.border) {
      context.lineWidth = 1;
      context.strokeStyle = plate.border;
      context.strokeRect(x + 0.5, y + 0.5, width - 1, height - 1);
    }
    const middle = Math.round(y + height / 2) + 0.5;
    if (!look.plate) {
      context.lineWidth = 3;
      context.strokeStyle = paper;
      context.strokeText(text, x + PADDING, middle);
    }
    context.fillStyle = readableOn(plate.colour, colour, TEXT_CONTRAST);
    context.fillText(text, x + PADDING, middle);
  }
}
