import type { PaneSize, Pixel } from "../../chart/drawings/place-drawing";
import type { DrawShape } from "../../chart/drawings/renderers/renderer";
import { writeWithHalo } from "../overlays/halo-text";

/** The room of one text. */
export interface TextBox {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

interface TextPlace extends TextBox {
  /** Which of the places beside its point it has. */
  choice: number;
  /** Nothing else stands there. */
  isFree: boolean;
}

/** The height of a text. */
const LINE = 15;
const GAP = 6;
const RISE = 5;
const LINES_AWAY = [0, -1, 1, -2, 2, -3, 3];
/** Of the chart's width, for one text: a small chart needs the room for its candles. */
const MOST_SHARE = 0.45;
const BACKGROUND_ALPHA = 0.75;

/** The texts beside the patterns of one chart, none on top of another and off the candles where there is room. */
export class FormationLabels {
  /** In the order in which the chart paints them; null for those out of sight. */
  private readonly _places = new Map<string, TextPlace | null>();

  /** `paper` is the colour behind the candles. */
  constructor(
    private readonly _paper: string,
    private readonly _hasCandle: (box: TextBox) => boolean,
  ) {}

  painterOf(id: string, text: string): DrawShape {
    return (canvas, [point], { drawing }, size) => {
      canvas.font = "bold 12px sans-serif";
      const { width } = canvas.measureText(text);
      const isInSight =
        point && point.x < size.width && point.x + GAP + width > 0 && point.y > 0 && point.y < size.height;
      const place = isInSight && width < size.width * MOST_SHARE ? this._placeOf(id, point, width, size) : null;
      this._places.set(id, place);
      if (!place) return;
      if (!place.isFree) this._paintBackground(canvas, place);
      canvas.textAlign = "left";
      canvas.textBaseline = "bottom";
      canvas.fillStyle = drawing.color;
      writeWithHalo(canvas, text, place.left, place.bottom, this._paper);
    };
  }

  drop(id: string): void {
    this._places.delete(id);
  }

  private _placeOf(id: string, point: Pixel, width: number, size: PaneSize): TextPlace {
    const ids = [...this._places.keys()];
    const earlier = ids.slice(0, ids.includes(id) ? ids.indexOf(id) : ids.length);
    const taken = earlier.flatMap((other) => this._places.get(other) ?? []);
    return placeText(point, width, size, taken, this._hasCandle, this._places.get(id)?.choice);
  }

  private _paintBackground(canvas: CanvasRenderingContext2D, { left, right, top, bottom }: TextBox): void {
    canvas.save();
    canvas.globalAlpha = BACKGROUND_ALPHA;
    canvas.fillStyle = this._paper;
    canvas.fillRect(left - 3, top, right - left + 6, bottom - top);
    canvas.restore();
  }
}

/**
 * The nearest place beside a point that is free, at its right or its left. The last choice holds as long as it is free:
 * a live candle must not move the text to and fro. Where all is full, candles may lie below it, but no other text.
 */
export function placeText(
  point: Pixel,
  width: number,
  size: PaneSize,
  taken: readonly TextBox[],
  hasCandle: (box: TextBox) => boolean,
  last = 0,
): TextPlace {
  // At the right edge it moves inwards: half a text says nothing.
  const sides = [Math.min(point.x + GAP, size.width - width - GAP), point.x - GAP - width];
  const lowest = Math.max(point.y - RISE, LINE);
  const places = LINES_AWAY.flatMap((lines) =>
    sides.map((left) => {
      const bottom = lowest + lines * LINE;
      return { left, right: left + width, top: bottom - LINE, bottom };
    }),
  ).map((box, choice) => ({ ...box, choice, isFree: false }));
  const open = places.filter(
    (box) => box.top >= 0 && box.bottom <= size.height && box.left >= 0 && !taken.some((other) => overlap(box, other)),
  );
  const isPreferred = ({ choice }: TextPlace) => choice === last;
  const free = [...open.filter(isPreferred), ...open].find((box) => !hasCandle(box));
  return free ? { ...free, isFree: true } : (open[0] ?? (places[0] as TextPlace));
}

const overlap = (one: TextBox, other: TextBox) =>
  one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
