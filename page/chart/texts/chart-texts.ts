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

/** Takes what room is left for its texts. Called once in each drawing of the chart. */
export type WriteTexts = (room: TextRoom, pane: Pane) => void;

interface Writer {
  rank: TextRank;
  write: WriteTexts;
  hasFailed: boolean;
}

const known = new WeakMap<object, ChartTexts>();

/** The texts of the pane in which this series stands. */
export function textsOf(series: ISeriesApi<SeriesType>): ChartTexts {
  const texts = known.get(series) ?? new ChartTexts(series as CandleSeries);
  known.set(series, texts);
  return texts;
}

/**
 * The one place that decides which texts of a pane may stand, and where. Every layer writes through it, in the order of
 * the ranks.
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
    // What lies on top is painted anew at each move of the crosshair, and the texts stay where they are then.
    this._views = [
      viewOf("bottom", (pane) => this._arrange(pane)),
      viewOf("top", ({ context, chart }) => paintTexts(context, this._texts, paperColour(chart))),
    ].map(({ zOrder, paint }) => {
      const renderer = { draw: (target: Target) => this._paint(target, paint) };
      return { zOrder: () => zOrder, renderer: () => renderer };
    });
  }

  /** What the texts keep clear of. */
  lieOn(bars: () => readonly Candle[], controls: () => readonly Box[]): void {
    this._bars = bars;
    this._controls = controls;
  }

  /** Answers what takes its texts away. */
  add(rank: TextRank, write: WriteTexts): () => void {
    const writer = { rank, write, hasFailed: false };
    const place = ({ rank: of }: Writer) => TEXT_RANKS.indexOf(of);
    this._writers = [...this._writers, writer].sort((a, b) => place(a) - place(b));
    // The last one attached lies above the lines of all others.
    quietly(() => this._series.detachPrimitive(this));
    quietly(() => this._series.attachPrimitive(this));
    return () => {
      this._writers = this._writers.filter((other) => other !== writer);
      if (this._writers.length === 0) quietly(() => this._series.detachPrimitive(this));
    };
  }

  /** For a change that the chart knows nothing of. */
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
    // Thrown on, it would leave the rest of the frame unpainted.
    quietly(() =>
      target.useMediaCoordinateSpace(({ context, mediaSize: { width, height } }) =>
        paint({ context, width, height, chart, series: this._series }),
      ),
    );
  }
}

const viewOf = (zOrder: "bottom" | "top", paint: (pane: Pane) => void) => ({ zOrder, paint });
