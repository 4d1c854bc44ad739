import type {
  IPrimitivePaneRenderer,
  ISeriesPrimitive,
  ISeriesPrimitiveAxisView,
  PrimitiveHoveredItem,
  PrimitivePaneViewZOrder,
  Time,
} from "lightweight-charts";
import { useEffect, useState } from "react";
import type { ChartOverlayProps } from "./contract";
import { type CandleSeries, type ChartApi, quietly } from "./kit";
import { lastBarAt } from "./last-bar-at";
import type { Pane } from "./pane";
import { textsOf } from "./texts/chart-texts";
import type { TextRank, TextRoom } from "./texts/text-room";

type Target = Parameters<IPrimitivePaneRenderer["draw"]>[0];

type Paint<T> = (pane: Pane, data: T) => void;

export interface LayerKind<T> {
  /**
   * The paint functions: "bottom" paints behind all series, "normal" together with the layer's series, "top" above all.
   */
  paint?: Partial<Record<PrimitivePaneViewZOrder, Paint<T>>>;
  /** Writes texts above all layers. If texts would overlap, `rank` decides which of them stay. */
  texts?: { rank: TextRank; write: (room: TextRoom, pane: Pane, data: T) => void };
  axisLabels?: readonly ISeriesPrimitiveAxisView[];
  hitTest?: (x: number, y: number) => PrimitiveHoveredItem | null;
}

/** A layer that paints its data whenever the chart is drawn. Attach it to a series. */
export class SeriesLayer<T> implements ISeriesPrimitive<Time> {
  private _chart: { chart: ChartApi; series: CandleSeries; requestUpdate: () => void } | null = null;
  private _data: T | null = null;
  private _failed: T | null = null;
  private _endTexts: (() => void) | undefined;
  private readonly _views;

  constructor(private readonly _kind: LayerKind<T>) {
    this._views = Object.entries(_kind.paint ?? {}).map(([zOrder, paint]) => {
      const renderer = { draw: (target: Target) => this._paint(target, paint) };
      return { zOrder: () => zOrder as PrimitivePaneViewZOrder, renderer: () => renderer };
    });
  }

  show(data: T | null): void {
    if (data === this._data) return;
    this._data = data;
    this.redraw();
  }

  redraw(): void {
    this._chart?.requestUpdate();
  }

  attached(chart: { chart: unknown; series: unknown; requestUpdate: () => void }): void {
    this._chart = chart as NonNullable<typeof this._chart>;
    const { texts } = this._kind;
    this._endTexts =
      texts &&
      textsOf(this._chart.series).add(texts.rank, (room, pane) => {
        if (this._data !== null) texts.write(room, pane, this._data);
      });
  }

  detached(): void {
    this._endTexts?.();
    this._chart = null;
  }

  paneViews() {
    return this._views;
  }

  priceAxisViews() {
    return this._kind.axisLabels ?? [];
  }

  hitTest(x: number, y: number): PrimitiveHoveredItem | null {
    return (this._data !== null && quietly(() => this._kind.hitTest?.(x, y))) || null;
  }

  /** Catches the errors of `paint`, because they would leave the rest of the frame unpainted. */
  private _paint(target: Target, paint: Paint<T>): void {
    const chart = this._chart;
    const data = this._data;
    if (!chart || data === null) return;
    target.useMediaCoordinateSpace(({ context, mediaSize: { width, height } }) => {
      try {
        paint({ ...chart, context, width, height }, data);
      } catch (error) {
        if (data !== this._failed) console.error("[chart] a layer could not be painted:", error);
        this._failed = data;
      }
    });
  }
}

/** Shows a layer with this data on the chart, until the component is unmounted. */
export function useSeriesLayer<T>(
  { seriesRef, chartVersion }: ChartOverlayProps,
  create: () => SeriesLayer<T>,
  data: T | null,
): void {
  const [layer] = useState(create);
  // When `chartVersion` changes, the panel has a new series, so attach the layer again.
  useEffect(() => {
    const series = seriesRef.current;
    quietly(() => series?.attachPrimitive(layer));
    return () => void quietly(() => series?.detachPrimitive(layer));
  }, [layer, seriesRef, chartVersion]);
  useEffect(() => layer.show(data), [layer, data]);
}

/**
 * Returns the items in the visible time range, and `more` items on each side of it. The items must be sorted by time.
 */
export function inView<T extends { time: number }>(chart: ChartApi, items: readonly T[], more: number): readonly T[] {
  const times = chart.timeScale().getVisibleRange();
  if (!times) return [];
  const first = lastBarAt(items, (times.from as number) - 1) + 1;
  const last = lastBarAt(items, times.to as number);
  return items.slice(Math.max(0, first - more), last + 1 + more);
}
