import type { IndicatorFill } from "../../catalogue";
import type { PaneView } from "./pane-view";

/**
 * The edges of a filled area at one bar, in px. `top` is the y position of the fill's `oben`, and `bottom` that of
 * `unten`. The two lines can cross, so `top` can lie below `bottom`.
 */
interface Edge {
  x: number;
  top: number;
  bottom: number;
}

/** One value for each bar in view, or a single value for all bars. */
type ValuesInView = Float64Array | number;

/** Fills the area between two edges. Uses `farbeUmgekehrt` where the edge `top` lies below the edge `bottom`. */
export function paintFill(
  context: CanvasRenderingContext2D,
  view: PaneView,
  [top, bottom]: readonly [top: ValuesInView, bottom: ValuesInView],
  { farbe, farbeUmgekehrt = farbe }: IndicatorFill,
): void {
  let piece: Edge[] = [];
  const close = () => {
    const last = piece.at(-1);
    if (last) fillPiece(context, piece, isUpright(last) ? farbe : farbeUmgekehrt);
    piece = [];
  };
  for (let place = view.first; place <= view.last; place++) {
    const y = (values: ValuesInView) =>
      view.y(typeof values === "number" ? values : (values[place - view.first] as number));
    const edge = { x: view.x(place), top: y(top), bottom: y(bottom) };
    if (!Number.isFinite(edge.top + edge.bottom)) {
      close();
      continue;
    }
    const before = piece.at(-1);
    if (before && farbe !== farbeUmgekehrt && isUpright(before) !== isUpright(edge)) {
      const crossing = crossingOf(before, edge);
      fillPiece(context, [...piece, crossing], isUpright(before) ? farbe : farbeUmgekehrt);
      piece = [crossing];
    }
    piece.push(edge);
  }
  close();
}

const isUpright = ({ top, bottom }: Edge) => top <= bottom;

export function crossingOf(from: Edge, to: Edge): Edge {
  const before = from.top - from.bottom;
  const share = before / (before - (to.top - to.bottom));
  const y = from.top + (to.top - from.top) * share;
  return { x: from.x + (to.x - from.x) * share, top: y, bottom: y };
}

function fillPiece(context: CanvasRenderingContext2D, piece: readonly Edge[], colour: string): void {
  if (piece.length < 2) return;
  context.fillStyle = colour;
  context.beginPath();
  for (const { x, top } of piece) context.lineTo(x, top);
  for (let at = piece.length - 1; at >= 0; at--) context.lineTo((piece[at] as Edge).x, (piece[at] as Edge).bottom);
  context.fill();
}
