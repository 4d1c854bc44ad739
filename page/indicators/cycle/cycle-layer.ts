import { barTimeOf } from "../../chart/bar-time";
import { positionOfTime } from "../../chart/drawings/time-to-x";
import { type ChartApi, kitTime, xOfPosition } from "../../chart/kit";
import type { Pane } from "../../chart/pane";
import { inView, SeriesLayer } from "../../chart/series-layer";
import { textBox } from "../../chart/texts/paint-texts";
import type { TextRoom } from "../../chart/texts/text-room";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { type CycleChannel, type CycleHigh, type CycleLine, cycleChannelAt } from "./cycle";

export interface ShownCycle {
  linien: readonly CycleLine[];
  punkte: readonly CycleHigh[];
  kanal: CycleChannel | null;
  /** The chart's own list of bars. Read `current` at each repaint, because live prices add and change bars. */
  bars: { readonly current: readonly { time: number }[] };
  /** How far the bars' times are ahead of UTC. */
  ahead: BarsAhead;
}

const HALVING = "rgba(224,138,46,0.9)";
const ELECTION = "rgba(96,140,240,0.75)";
const HIGH = "rgba(46,158,91,0.95)";
const CHANNEL = "rgba(190,70,70,0.75)";
const CHANNEL_FILL = "rgba(190,70,70,0.05)";
const HIGH_RADIUS = 3.5;
/** The distance of the texts from the top in px, so that they are below the chart's notices. */
const TEXT_TOP = 36;
const LINE = 12;
const FONT = "10px monospace";

export const createCycleLayer = () =>
  new SeriesLayer<ShownCycle>({ paint: { bottom: paint }, texts: { rank: "indicators", write } });

function paint(pane: Pane, cycle: ShownCycle): void {
  pane.context.lineWidth = 1;
  if (cycle.kanal) paintChannel(pane, cycle.kanal, cycle.bars.current);
  for (const line of cycle.linien) paintLine(pane, line, cycle);
  for (const high of cycle.punkte) paintHigh(pane, high, cycle);
}

/** How far the channel's lines may continue outside of the pane, in px. */
const OUTSIDE = 50;
/** The smallest distance between two points of the channel, in px. Closer points would look the same. */
const MIN_STEP = 2;

interface Edges {
  x: number;
  unten: number | null;
  mitte: number | null;
  oben: number | null;
}

function paintChannel(pane: Pane, channel: CycleChannel, bars: readonly { time: number }[]): void {
  const { context, height } = pane;
  const edges = channelEdges(pane, channel, bars);
  if (edges.length < 2) return;
  const within = (y: number) => Math.min(height + OUTSIDE, Math.max(-OUTSIDE, y));
  context.beginPath();
  for (const { x, oben } of edges) context.lineTo(x, within(oben ?? -OUTSIDE));
  for (const { x, unten } of edges.toReversed()) context.lineTo(x, within(unten ?? height + OUTSIDE));
  context.fillStyle = CHANNEL_FILL;
  context.fill();

  context.strokeStyle = CHANNEL;
  for (const edge of ["unten", "mitte", "oben"] as const) {
    context.setLineDash(edge === "mitte" ? [4, 4] : []);
    context.beginPath();
    let isDown = false;
    for (const point of edges) {
      const y = point[edge];
      if (y !== null && isDown) context.lineTo(point.x, y);
      else if (y !== null) context.moveTo(point.x, y);
      isDown = y !== null;
    }
    context.stroke();
  }
}

function channelEdges({ chart, series }: Pane, channel: CycleChannel, bars: readonly { time: number }[]): Edges[] {
  const scale = chart.timeScale();
  const edges: Edges[] = [];
  const step = Math.max(1, Math.ceil(MIN_STEP / scale.options().barSpacing));
  for (const { time } of inView(chart, bars, step).filter((_, at) => at % step === 0)) {
    const x = scale.timeToCoordinate(kitTime(time));
    const prices = cycleChannelAt(channel, time);
    if (x === null || !prices) continue;
    edges.push({
      x,
      unten: series.priceToCoordinate(prices.unten),
      mitte: series.priceToCoordinate(prices.mitte),
      oben: series.priceToCoordinate(prices.oben),
    });
  }
  return edges;
}

function paintLine({ context, chart, width, height }: Pane, line: CycleLine, { ahead }: ShownCycle): void {
  const x = xOfDay(chart, barTimeOf(line.t, ahead));
  if (x === null || x < 0 || x > width) return;
  const isElection = line.art === "wahl";
  context.strokeStyle = isElection ? ELECTION : HALVING;
  context.setLineDash(isElection ? [2, 4] : line.geschaetzt ? [6, 4] : []);
  context.beginPath();
  context.moveTo(x, 0);
  context.lineTo(x, height);
  context.stroke();
  context.setLineDash([]);
}

function paintHigh(pane: Pane, high: CycleHigh, { ahead }: ShownCycle): void {
  const place = placeOfHigh(pane, high, ahead);
  if (!place) return;
  const { context } = pane;
  context.fillStyle = HIGH;
  context.beginPath();
  context.arc(place.x, place.y, HIGH_RADIUS, 0, 2 * Math.PI);
  context.fill();
}

function placeOfHigh(
  { chart, series, width, height }: Pane,
  high: CycleHigh,
  ahead: BarsAhead,
): { x: number; y: number } | null {
  const x = xOfDay(chart, barTimeOf(high.t, ahead));
  const y = series.priceToCoordinate(high.preis);
  return x === null || y === null || x < -10 || x > width + 10 || y < -10 || y > height + 10 ? null : { x, y };
}

function write(room: TextRoom, pane: Pane, { linien, punkte, ahead }: ShownCycle): void {
  const { context, chart, width } = pane;
  for (const high of punkte) {
    const place = placeOfHigh(pane, high, ahead);
    if (!place) continue;
    const look = { font: FONT, colour: HIGH };
    const x = Math.min(width - 40, Math.max(40, place.x));
    const box = textBox(context, high.text, look, { x, align: "center", y: place.y - 12, height: LINE });
    room.write(high.text, look, [box]);
  }
  for (const { t, art, text } of linien) {
    const x = xOfDay(chart, barTimeOf(t, ahead));
    if (x === null || x < 0 || x > width) continue;
    const look = { font: FONT, colour: art === "wahl" ? ELECTION : HALVING };
    const y = TEXT_TOP + (art === "wahl" ? 1.5 : 0.5) * LINE;
    room.write(text, look, room.aboveOrBelow(textBox(context, text, look, { x, y, height: LINE }), 0, 3 * LINE));
  }
}

/** Returns the x position of a time, in px. Null for a time before the first loaded bar, where the axis has no bars. */
function xOfDay(chart: ChartApi, time: number): number | null {
  const scale = chart.timeScale();
  const position = positionOfTime(scale, time);
  return position === null || position < 0 ? null : xOfPosition(scale, position);
}
