import { positionOfTime } from "../../chart/drawings/time-to-x";
import { type ChartApi, kitTime, xOfPosition } from "../../chart/kit";
import { inView, type Pane, SeriesLayer } from "../../chart/series-layer";
import { barTimeOf } from "../../chart/use-bars-ahead";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { writeWithHalo } from "../overlays/halo-text";
import { type CycleChannel, type CycleHigh, type CycleLine, cycleChannelAt } from "./cycle";

export interface ShownCycle {
  linien: readonly CycleLine[];
  punkte: readonly CycleHigh[];
  kanal: CycleChannel | null;
  /** The chart's own list, read anew in each frame. */
  bars: { readonly current: readonly { time: number }[] };
  background: string;
  /** Of the bars' times. */
  ahead: BarsAhead;
}

const HALVING = "rgba(224,138,46,0.9)";
const ELECTION = "rgba(96,140,240,0.75)";
const HIGH = "rgba(46,158,91,0.95)";
const CHANNEL = "rgba(190,70,70,0.75)";
const CHANNEL_FILL = "rgba(190,70,70,0.05)";
const HIGH_RADIUS = 3.5;
/** Below the summary at the top of the chart. */
const TEXT_TOP = 36;

export const createCycleLayer = () => new SeriesLayer<ShownCycle>({ paint: { bottom: paint } });

function paint(pane: Pane, cycle: ShownCycle): void {
  pane.context.font = "10px monospace";
  pane.context.lineWidth = 1;
  if (cycle.kanal) paintChannel(pane, cycle.kanal, cycle.bars.current);
  for (const line of cycle.linien) paintLine(pane, line, cycle);
  for (const high of cycle.punkte) paintHigh(pane, high, cycle);
}

/** So far outside of the pane its lines may run. */
const OUTSIDE = 50;
/** Closer points look the same. */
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

function paintLine({ context, chart, width, height }: Pane, line: CycleLine, { background, ahead }: ShownCycle): void {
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
  context.fillStyle = isElection ? ELECTION : HALVING;
  context.textAlign = "left";
  context.textBaseline = "top";
  writeWithHalo(context, line.text, x + 3, TEXT_TOP + (isElection ? 12 : 0), background);
}

function paintHigh(
  { context, chart, series, width, height }: Pane,
  high: CycleHigh,
  { background, ahead }: ShownCycle,
): void {
  const x = xOfDay(chart, barTimeOf(high.t, ahead));
  const y = series.priceToCoordinate(high.preis);
  if (x === null || y === null || x < -10 || x > width + 10 || y < -10 || y > height + 10) return;
  context.fillStyle = HIGH;
  context.beginPath();
  context.arc(x, y, HIGH_RADIUS, 0, 2 * Math.PI);
  context.fill();
  context.textAlign = "center";
  context.textBaseline = "bottom";
  writeWithHalo(context, high.text, Math.min(width - 40, Math.max(40, x)), y - 6, background);
}

/** None in front of the loaded bars, where nobody can tell how far away a day is. */
function xOfDay(chart: ChartApi, time: number): number | null {
  const scale = chart.timeScale();
  const position = positionOfTime(scale, time);
  return position === null || position < 0 ? null : xOfPosition(scale, position);
}
