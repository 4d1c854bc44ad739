import { kitTime } from "../../chart/kit";
import type { Pane } from "../../chart/pane";
import { SeriesLayer } from "../../chart/series-layer";
import { textBox } from "../../chart/texts/paint-texts";
import type { TextRoom } from "../../chart/texts/text-room";
import type { Side } from "./large-positions";
import type { PositionLine } from "./position-lines";

export interface ShownPositions {
  /** Sorted by `byWeight`. */
  lines: readonly PositionLine[];
  background: string;
}

/**
 * The chart reports the id of the object under the pointer. The id of a position's line is this prefix and the text of
 * its tooltip, so the tooltip can be read from the id.
 */
export const SCHILD_ID_PREFIX = "ktv-schild:";

const RGB: Readonly<Record<Side, string>> = { long: "34,197,94", short: "239,68,68" };
const ESTIMATED_ALPHA = { institutionell: 0.9, gross: 0.6, retail: 0.35 } as const;

const LABEL_HEIGHT = 12;
/** The distance of the labels from the right edge in px, so that they don't cover the newest candles. */
const LABEL_FROM_RIGHT = 60;
const STEPS_UP = [0, 1, 2, 3, 4];

export interface Segment {
  x1: number;
  x2: number;
  y: number;
  line: PositionLine;
}

export function createPositionLinesLayer(): SeriesLayer<ShownPositions> {
  let segments: readonly Segment[] = [];
  return new SeriesLayer<ShownPositions>({
    paint: {
      top: (pane, { lines }) => {
        segments = lines.flatMap((line) => segmentOf(pane, line) ?? []);
        for (const segment of segments) strokeSegment(pane, segment);
      },
    },
    texts: { rank: "positions", write: writeLabels },
    hitTest: (x, y) => {
      const line = hitPositionLine(segments, x, y);
      return line && { externalId: SCHILD_ID_PREFIX + line.schild, zOrder: "top" };
    },
  });
}

/** Sorts real positions after estimated ones, and large after small ones, because later lines are painted on top. */
export const byWeight = (a: PositionLine, b: PositionLine): number =>
  Number(a.art === "echt") - Number(b.art === "echt") || a.usd - b.usd;

function segmentOf({ chart, series, width, height }: Pane, line: PositionLine): Segment | null {
  const scale = chart.timeScale();
  const y = series.priceToCoordinate(line.preis);
  const x1 = line.start === null ? 0 : scale.timeToCoordinate(kitTime(line.start));
  const x2 = line.ende === null ? width : scale.timeToCoordinate(kitTime(line.ende));
  if (y === null || y < -2 || y > height + 2 || x1 === null || x2 === null) return null;
  const segment = { x1: Math.max(0, x1), x2: Math.min(width, x2), y, line };
  return segment.x2 > segment.x1 ? segment : null;
}

function strokeSegment({ context }: Pane, { x1, x2, y, line }: Segment): void {
  const isReal = line.art === "echt";
  context.strokeStyle = `rgba(${RGB[line.seite]},${isReal ? 0.95 : ESTIMATED_ALPHA[line.stufe]})`;
  context.lineWidth = isReal ? 1.6 : line.stufe === "institutionell" ? 1.3 : 1;
  context.setLineDash(isReal ? [] : [5, 3]);
  context.beginPath();
  context.moveTo(x1, y);
  context.lineTo(x2, y);
  context.stroke();
}

function writeLabels(room: TextRoom, pane: Pane, { lines, background }: ShownPositions): void {
  const { context, width } = pane;
  // Go through the lines in reverse, so that the most important labels choose their places first.
  for (const line of lines.toReversed()) {
    const y = segmentOf(pane, line)?.y;
    if (y === undefined || line.ende !== null || (line.art === "geschaetzt" && line.stufe === "retail")) continue;
    const look = {
      font: "12px monospace",
      colour: `rgb(${RGB[line.seite]})`,
      plate: { colour: background, opacity: 0.85 },
    };
    const places = STEPS_UP.map((steps) =>
      textBox(context, line.text, look, {
        x: width - LABEL_FROM_RIGHT,
        align: "right",
        y: y - steps * LABEL_HEIGHT,
        height: LABEL_HEIGHT,
      }),
    );
    room.write(line.text, look, places);
  }
}

const REACH = 4;

/**
 * Returns the nearest line within reach of the pointer. If a line of a real position and a line of an estimated
 * position are equally near, returns the line of the real position.
 */
export function hitPositionLine(segments: readonly Segment[], x: number, y: number): PositionLine | null {
  let best: { line: PositionLine; distance: number } | null = null;
  for (const { x1, x2, y: lineY, line } of segments) {
    const distance = Math.abs(lineY - y);
    if (x < x1 || x > x2 || distance > REACH) continue;
    const isBetter =
      !best ||
      distance < best.distance ||
      (distance === best.distance && best.line.art !== "echt" && line.art === "echt");
    if (isBetter) best = { line, distance };
  }
  return best?.line ?? null;
}
