import type { DrawShape } from "../../chart/drawings/renderers/renderer";
import { writeWithHalo } from "../overlays/halo-text";

interface Place {
  left: number;
  right: number;
  /** Of its lower edge. */
  y: number;
}

/** The height of a text. */
const LINE = 15;
const GAP = 6;
/** Of the chart's width, for one text: a small chart needs the room for its candles. */
const MOST_SHARE = 0.45;

/** The texts beside the patterns of one chart, none on top of another. */
export class FormationLabels {
  /** In the order in which the chart paints them; null for those out of sight. */
  private readonly _places = new Map<string, Place | null>();

  /** `halo` is the colour behind the texts. */
  constructor(private readonly _halo: string) {}

  painterOf(id: string, text: string): DrawShape {
    return (canvas, [point], { drawing }, size) => {
      canvas.font = "bold 12px sans-serif";
      const { width } = canvas.measureText(text);
      const isInSight =
        point && point.x < size.width && point.x + GAP + width > 0 && point.y > 0 && point.y < size.height;
      const place = isInSight && width < size.width * MOST_SHARE ? this._placeOf(id, point, width, size) : null;
      this._places.set(id, place);
      if (!place) return;
      canvas.textAlign = "left";
      canvas.textBaseline = "bottom";
      canvas.fillStyle = drawing.color;
      writeWithHalo(canvas, text, place.left, place.y, this._halo);
    };
  }

  drop(id: string): void {
    this._places.delete(id);
  }

  private _placeOf(
    id: string,
    point: { x: number; y: number },
    width: number,
    size: { width: number; height: number },
  ) {
    const ids = [...this._places.keys()];
    const earlier = ids.slice(0, ids.includes(id) ? ids.indexOf(id) : ids.length);
    const taken = earlier.flatMap((other) => this._places.get(other) ?? []);
    // At the right edge it moves inwards: half a text says nothing.
    const left = Math.min(point.x + GAP, size.width - width - GAP);
    return freePlace({ left, right: left + width, y: Math.max(point.y - 5, LINE) }, taken, size.height);
  }
}

/** The nearest line above or below that has room. */
export function freePlace(wanted: Place, taken: readonly Place[], height: number): Place {
  const isFree = ({ left, right, y }: Place) =>
    y >= LINE &&
    y <= height &&
    !taken.some((other) => left < other.right && other.left < right && Math.abs(other.y - y) < LINE);
  return [0, -1, 1, -2, 2, -3, 3].map((lines) => ({ ...wanted, y: wanted.y + lines * LINE })).find(isFree) ?? wanted;
}
