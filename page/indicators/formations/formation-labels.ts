import { type ChartContext, type PaneSize, type Pixel, pointToPixel } from "../../chart/drawings/place-drawing";
import { textsOf } from "../../chart/texts/chart-texts";
import { textBox } from "../../chart/texts/paint-texts";
import type { TextRoom } from "../../chart/texts/text-room";
import type { Box } from "../../ui/box";
import type { Point } from "./formation-types";

export interface FormationLabel {
  id: string;
  text: string;
  point: Point;
  color: string;
}

/** The label of a target price. The label is written beside the price axis, at the height of the price. */
interface TargetLabel {
  title: string;
  price: number;
  textColor: string;
}

const FONT = "bold 12px sans-serif";
/** The height of a text in px. */
const LINE = 15;
const GAP = 2;
const RISE = 5;
const LINES_AWAY = [0, -1, 1, -2, 2, -3, 3];
/** The largest share of the chart's width for one text, because a small chart needs the room for its candles. */
const MOST_SHARE = 0.45;

/** Writes the texts beside the patterns of one chart, and avoids the candles if possible. */
export class FormationLabels {
  private _labels: readonly FormationLabel[] = [];
  private _targets: readonly TargetLabel[] = [];
  private _shown = "";
  private _end: (() => void) | undefined;
  /**
   * For each text, which of its possible places it had last. The text stays there if it can, so that live prices don't
   * make it jump.
   */
  private _choices = new Map<string, number>();

  constructor(private readonly _context: ChartContext) {}

  show(labels: readonly FormationLabel[], targets: readonly TargetLabel[]): void {
    const shown = JSON.stringify([labels, targets]);
    if (shown === this._shown) return;
    this._shown = shown;
    this._labels = labels;
    this._targets = targets;
    const texts = textsOf(this._context.series);
    if (labels.length + targets.length === 0) {
      this._end?.();
      this._end = undefined;
    } else this._end ??= texts.add("patterns", (room, { context }) => this.write(room, context));
    texts.redraw();
  }

  write(room: TextRoom, context: CanvasRenderingContext2D): void {
    for (const { title, price, textColor } of this._targets) {
      const y = this._context.series.priceToCoordinate(price);
      if (y === null) continue;
      const look = { font: FONT, colour: textColor };
      const box = textBox(context, title, look, { x: room.ground.width, align: "right", y, height: LINE });
      room.write(title, look, room.aboveOrBelow(box, 0, 2 * LINE));
    }
    const choices = new Map<string, number>();
    for (const { id, text, point, color } of this._labels) {
      const at = pointToPixel(this._context, point);
      if (!at || !isInView(at, room.ground)) continue;
      const look = { font: FONT, colour: color };
      const { left, right } = textBox(context, text, look, { x: 0, y: 0, height: LINE });
      if (right - left > room.ground.width * MOST_SHARE) continue;
      const places = placesBeside(at, right - left, room.ground.width);
      const choice = this._choices.get(id) ?? 0;
      const preferred = [places[choice] as Box, ...places];
      const empty = preferred.filter((box) => !room.ground.hasCandle(box));
      const box = room.write(text, look, [...empty, ...preferred]);
      if (box) choices.set(id, places.indexOf(box));
    }
    this._choices = choices;
  }
}

/** A text whose point is out of view would seem to belong to the candles at the edge of the chart. */
const isInView = ({ x, y }: Pixel, { width, height }: PaneSize) => x >= 0 && x <= width && y >= 0 && y <= height;

/** Returns places for a text to the right and to the left of a point, the nearest first. */
export function placesBeside({ x, y }: Pixel, width: number, paneWidth: number): Box[] {
  // Near the right edge of the chart, move the text to the left, so that it isn't cut off.
  const sides = [Math.min(x + GAP, paneWidth - width - GAP), x - GAP - width];
  const lowest = Math.max(y - RISE, LINE);
  return LINES_AWAY.flatMap((lines) =>
    sides.map((left) => {
      const bottom = lowest + lines * LINE;
      return { left, right: left + width, top: bottom - LINE, bottom };
    }),
  );
}
