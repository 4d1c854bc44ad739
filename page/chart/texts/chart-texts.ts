import type {
  IPrimitivePaneRenderer,
  IPrimitivePaneView,
  ISeriesApi,
  ISeriesPrimitive,
  SeriesType,
  Time,
} from "lightweight-charts";
import type { Candle } from "../../state/types";
import type { Box } from "../../ui/box";
import { type CandleSeries, type ChartApi, paperColour, quietly } from "../kit";
import type { Pane } from "../pane";
import { candleGround } from "./candle-ground";
import { paintTexts } from "./paint-texts";
import { type PlacedText, TEXT_RANKS, type TextRank, TextRoom } from "./text-room";

type Target = Parameters<IPrimitivePaneRenderer["draw"]>[0];

/** Writes texts where there is still room. Called each time the chart is drawn. */
export type WriteTexts = (room: TextRoom, pane: Pane) => void;

interface Writer {
  rank: TextRank;
  write: WriteTexts;
  hasFailed: boolean;
}

const textsBySeries = new WeakMap<object, ChartTexts>();

/** Returns the object through which all layers write texts in the pane of this series. */
export function textsOf(series: ISeriesApi<SeriesType>): ChartTexts {
  const texts = textsBySeries.get(series) ?? new ChartTexts(series as CandleSeries);
  textsBySeries.set(series, texts);
  return texts;
}

/**
 * Decides which texts of a pane are shown, and where. All layers write their texts through this class, in the order of
 * `TEXT_RANKS`.
 */
class ChartTexts implements ISeriesPrimitive<Time> {
  private _writers: readonly Writer[] = [];
  private _chart: ChartApi | null = null;
  private _requestUpdate: (() => void) | null = null;
  private _texts: readonly PlacedText[] = [];
  private _bars: () => readonly Candle[] = () => [];
  private _controls: () => readonly Box[] = () => [];
  private readonly _views: readonly IPrimitivePaneView[];

  constructor(private readonly _series: CandleSeries) {
    // Calculate the places of the texts when the "bottom" view is drawn. The "top" view only paints the texts, because
    // it is also drawn at each move of the crosshair.
    this._views = [
      viewOf("bottom", (pane) => this._arrange(pane)),
      viewOf("top", ({ context, chart }) => paintTexts(context, this._texts, paperColour(chart))),
    ].map(({ zOrder, paint }) => {
      const renderer = { draw: (target: Target) => this._paint(target, paint) };
      return { zOrder: () => zOrder, renderer: () => renderer };
    });
  }

  /** Sets the candles and controls that the texts should not cover. */
  setObstacles(bars: () => readonly Candle[], controls: () => readonly Box[]): void {
    this._bars = bars;
    this._controls = controls;
  }

  /** Adds a function that writes texts. Returns a function that removes it again. */
  add(rank: TextRank, write: WriteTexts): () => void {
    const writer = { rank, write, hasFailed: false };
    const place = ({ rank: of }: Writer) => TEXT_RANKS.indexOf(of);
    this._writers = [...this._writers, writer].sort((a, b) => place(a) - place(b));
    // Attach this object again, because the last attached primitive is painted above all others.
    quietly(() => this._series.detachPrimitive(this));
    quietly(() => this._series.attachPrimitive(this));
    return () => {
      this._writers = this._writers.filter((other) => other !== writer);
      if (this._writers.length === 0) quietly(() => this._series.detachPrimitive(this));
    };
  }

  /** Redraws the texts. Use this after a change that doesn't redraw the chart. */
  redraw(): void {
    this._requestUpdate?.();
  }

  attached({ chart, requestUpdate }: { chart: unknown; requestUpdate: () => void }): void {
    this._chart = chart as ChartApi;
    this._requestUpdate = requestUpdate;
  }

  detached(): void {
    this._chart = null;
    this._requestUpdate = null;
  }

  paneViews(): readonly IPrimitivePaneView[] {
    return this._views;
  }

  private _arrange(pane: Pane): void {
    const { width, height, chart, series } = pane;
    const candles = candleGround(chart, series, this._bars(), width);
    const room = new TextRoom({ width, height, controls: this._controls(), ...candles });
    for (const writer of this._writers) {
      room.rank = writer.rank;
      try {
        writer.write(room, pane);
      } catch (error) {
        if (!writer.hasFailed) console.error("[chart] texts could not be placed:", error);
        writer.hasFailed = true;
      }
    }
    this._texts = room.texts;
  }

  private _paint(target: Target, paint: (pane: Pane) => void): void {
    const chart = this._chart;
    if (!chart) return;
    // Ignore errors here, because they would leave the rest of the frame unpainted.
    quietly(() =>
      target.useMediaCoordinateSpace(({ context, mediaSize: { width, height } }) =>
        paint({ context, width, height, chart, series: this._series }),
      ),
    );
  }
}

const viewOf = (zOrder: "bottom" | "top", paint: (pane: Pane) => void) => ({ zOrder, paint });
