import { useCallback, useEffect, useRef } from "react";
import type { Candle } from "../state/types";
import type { ChartHandles } from "./contract";
import { type CandleSeries, kitTime, quietly } from "./kit";
import { lastBarAt } from "./last-bar-at";
import type { Pane } from "./pane";
import { SeriesLayer } from "./series-layer";
import { textBox } from "./texts/paint-texts";
import type { TextRank, TextRoom } from "./texts/text-room";

/** A small arrow or circle above or below the candle that was running at `time`. */
export interface CandleMarker {
  /** The time in seconds, in the time zone of the chart's bars. */
  time: number;
  position: "belowBar" | "aboveBar";
  shape: "circle" | "arrowUp" | "arrowDown";
  color: string;
  size?: number;
  text?: string;
  /** If texts would overlap, the marker with the highest weight keeps its text. Default: 0. */
  weight?: number;
}

interface ShownMarkers {
  markers: readonly CandleMarker[];
  /** The chart's own list of bars, so that markers follow the newest bar when its price changes. */
  bars: { readonly current: readonly Candle[] };
}

interface PlacedMarker {
  marker: CandleMarker;
  x: number;
  y: number;
  size: number;
  /** The y coordinate after the last marker on this side of the candle. The text is written there. */
  end: number;
}

const SIZE = 10;
const CIRCLE = 7;
const GAP = 3;
const TEXT_HEIGHT = 14;
/** How many texts may be stacked at a candle. Default: 1. Several texts are allowed only for the user's own trades. */
const LINES: Partial<Record<TextRank, number>> = { own: 4 };

/**
 * Returns a function that replaces the markers on the chart. It takes markers that are sorted by time. Call it again
 * whenever `chartVersion` changes, because a new chart has no markers.
 */
export function useSeriesMarkers(
  { seriesRef, barsRef, chartVersion }: Pick<ChartHandles, "seriesRef" | "barsRef" | "chartVersion">,
  rank: TextRank,
) {
  const shown = useRef<{ layer: SeriesLayer<ShownMarkers>; series: CandleSeries } | null>(null);
  // When `chartVersion` changes, the panel has a new series without markers, so forget the old layer.
  useEffect(
    () => () => {
      const { layer, series } = shown.current ?? {};
      shown.current = null;
      if (layer) quietly(() => series?.detachPrimitive(layer));
    },
    [chartVersion],
  );
  return useCallback(
    (markers: readonly CandleMarker[]) => {
      const series = seriesRef.current;
      if (!series || (markers.length === 0 && !shown.current)) return;
      if (!shown.current) {
        const layer = createMarkerLayer(rank);
        quietly(() => series.attachPrimitive(layer));
        shown.current = { layer, series };
      }
      shown.current.layer.show({ markers, bars: barsRef });
    },
    [seriesRef, barsRef, rank],
  );
}

const createMarkerLayer = (rank: TextRank) =>
  new SeriesLayer<ShownMarkers>({
    paint: { normal: paintMarkers },
    texts: { rank, write: (room, pane, shown) => writeMarkers(room, pane, shown, LINES[rank] ?? 1) },
  });

function paintMarkers(pane: Pane, shown: ShownMarkers): void {
  const { context } = pane;
  for (const { marker, x, y, size } of placedMarkers(pane, shown)) {
    const half = size / 2;
    context.fillStyle = marker.color;
    context.beginPath();
    if (marker.shape === "circle") context.arc(x, y, half, 0, 2 * Math.PI);
    else {
      const tip = marker.shape === "arrowUp" ? -half : half;
      for (const [dx, dy] of ARROW) context.lineTo(x + dx * half, y + dy * tip);
    }
    context.fill();
  }
}

/** The outline of an arrow that points towards y = 1. The unit is half of the arrow's size. */
const ARROW = [
  [0, 1],
  [1, 0],
  [0.4, 0],
  [0.4, -1],
  [-0.4, -1],
  [-0.4, 0],
  [-1, 0],
] as const;

/** Writes the markers' texts. `lines` is how many texts may be stacked at a candle. */
export function writeMarkers(room: TextRoom, pane: Pane, shown: ShownMarkers, lines: number): void {
  const { fontSize, fontFamily } = pane.chart.options().layout;
  const placed = placedMarkers(pane, shown);
  const byWeight = placed.toSorted((a, b) => (b.marker.weight ?? 0) - (a.marker.weight ?? 0));
  for (const { marker, x, end } of byWeight) {
    if (!marker.text) continue;
    const look = { font: `${Math.min(12, fontSize)}px ${fontFamily}`, colour: marker.color };
    const away = marker.position === "aboveBar" ? -TEXT_HEIGHT : TEXT_HEIGHT;
    const places = Array.from({ length: lines }, (_, line) =>
      textBox(pane.context, marker.text ?? "", look, {
        x,
        align: "center",
        y: end + (line + 0.5) * away,
        height: TEXT_HEIGHT,
      }),
    );
    room.write(marker.text, look, places);
  }
  // Reserve the space of the markers, which are already painted, so that later texts don't cover them.
  for (const { x, y, size } of placed) {
    const half = size / 2;
    room.claim({ left: x - half, right: x + half, top: y - half, bottom: y + half });
  }
}

/** Returns the visible markers with their coordinates. Markers on the same side of a candle are stacked. */
function placedMarkers({ chart, series, width }: Pane, { markers, bars }: ShownMarkers): PlacedMarker[] {
  const scale = chart.timeScale();
  const ends = new Map<string, PlacedMarker[]>();
  const placed: PlacedMarker[] = [];
  for (const marker of markers) {
    // A marker that is older than all loaded candles has no bar, so it is left out.
    const bar = bars.current[lastBarAt(bars.current, marker.time)];
    const x = bar ? scale.timeToCoordinate(kitTime(bar.time)) : null;
    if (!bar || x === null || x < -SIZE || x > width + SIZE) continue;
    const isAbove = marker.position === "aboveBar";
    const edge = series.priceToCoordinate(isAbove ? bar.high : bar.low);
    if (edge === null) continue;
    const away = isAbove ? -1 : 1;
    const size = (marker.shape === "circle" ? CIRCLE : SIZE) * (marker.size ?? 1);
    const key = `${bar.time} ${marker.position}`;
    const mates = ends.get(key) ?? [];
    ends.set(key, mates);
    const start = (mates[0]?.end ?? edge) + away * GAP;
    const own = { marker, x, y: start + (away * size) / 2, size, end: 0 };
    mates.push(own);
    for (const mate of mates) mate.end = start + away * size;
    placed.push(own);
  }
  return placed;
}
