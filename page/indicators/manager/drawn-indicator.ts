import { shallow } from "zustand/shallow";
import type { ChartHandles } from "../../chart/contract";
import { type ChartApi, paperColour, quietly } from "../../chart/kit";
import type { Pane } from "../../chart/pane";
import { LINE_CONTRAST, readableOn } from "../../chart/readable-colour";
import { SeriesLayer } from "../../chart/series-layer";
import type { TextRoom } from "../../chart/texts/text-room";
import type { Reach } from "../../feeds/chart-data/bar-needs";
import type { IndicatorContext } from "../../feeds/maths/study";
import { NONE } from "../../feeds/maths/study";
import type { Candle } from "../../state/types";
import type { IndicatorDefinition, IndicatorFill } from "../catalogue";
import { type IndicatorRun, runIndicator } from "../engine/run-indicator";
import type { IndicatorInstance } from "../indicator-store";
import { instanceLabel } from "../instance-label";
import type { FollowedBars } from "./followed-bars";
import { type Near, nearestTo } from "./hover/nearest";
import { paintFill } from "./painting/fills";
import { type AxisLevel, axisLevels, levelLabels, paintLevels, readableLevels } from "./painting/levels";
import { paintColumns, paintDots, paintLine } from "./painting/lines";
import { type BarPlaces, type HostSeries, type PaneView, paneViewOf, placesOf } from "./painting/pane-view";
import { lineRuns, type RunLabels, writeRunLabels } from "./painting/run-labels";
import { type DrawnSlot, drawnSlot, isSeen, type SlotInView, slotInView } from "./slot-look";
import { type ValueRange, valuesInView } from "./value-range";

type Context = CanvasRenderingContext2D;
interface Size {
  width: number;
  height: number;
}

const NO_SLOTS: IndicatorRun["slots"] = [];

/**
 * One indicator on a chart. This class paints the visible values itself, because the chart library's own series store a
 * record for every bar and go through all of them on each new price.
 */
export class DrawnIndicator {
  private _run: IndicatorRun | null = null;
  private _slots: readonly DrawnSlot[] = [];
  private _inView: { slots: readonly SlotInView[]; first: number; last: number } | null = null;
  private _labels: readonly RunLabels[] = [];
  private _slotsSource: readonly unknown[] = [];
  /** The bars for which `_run` and `_slots` were calculated. */
  private _list: readonly Candle[] = [];
  private _context: IndicatorContext | null = null;
  private _moves = -1;
  private _isWhole = true;
  private _host: HostSeries | null = null;
  private readonly _layer: SeriesLayer<IndicatorInstance>;
  private readonly _levels: readonly AxisLevel[];

  constructor(
    private readonly _chart: ChartApi,
    private readonly _bars: FollowedBars,
    readonly definition: IndicatorDefinition,
    private _instance: IndicatorInstance,
    private readonly _need: ChartHandles["need"],
    /** Returns all indicators in the same pane, including this one. */
    private readonly _paneMates: () => readonly DrawnIndicator[],
  ) {
    const inView = (paint: (context: Context, view: PaneView) => void) => (pane: Pane) => {
      const view = this._viewOf(pane);
      if (view) paint(pane.context, view);
    };
    const paint = {
      ...(definition.fuellungen && { bottom: inView((context, view) => this._paintFills(context, view)) }),
      normal: inView((context, view) => this._paintSlots(context, view)),
    };
    this._levels = axisLevels(definition.thresholds, this);
    const axisLabels = levelLabels(
      _chart,
      () => this._host,
      () => this._writtenLevels(),
      this._levels,
    );
    const write = (room: TextRoom, pane: Pane) => {
      const view = this._viewOf(pane);
      if (view) this._writeLabels(room, pane.context, view);
    };
    const texts = { rank: "indicators", write } as const;
    this._layer = new SeriesLayer({ paint, axisLabels, ...(definition.beschriftet && { texts }) });
  }

  get instance(): IndicatorInstance {
    return this._instance;
  }

  /** The value of the first line at the newest bar. */
  get newestValue(): number {
    this.catchUp();
    return this._slots[0]?.output.value(this._list.length - 1) ?? Number.NaN;
  }

  readonly textOf = (value: number): string => this._host?.priceFormatter().format(value) ?? String(value);

  /** Starts drawing in the pane of this series, with the price scale of the series. */
  attach(host: HostSeries): void {
    this._host = host;
    host.attachPrimitive(this._layer);
  }

  detach(): void {
    this._need("", null, this._instance.id);
    const host = this._host;
    quietly(() => host?.detachPrimitive(this._layer));
    this._host = null;
  }

  /**
   * Calculates the values for the current list of bars. Returns true if the chart must be drawn again. When the list is
   * replaced, the old values stay on the chart until this function is called.
   */
  show(instance: IndicatorInstance, context: IndicatorContext | null): boolean {
    const { list } = this._bars;
    const last = list === this._list && haveSameParams(this._instance, instance) ? this._run : null;
    const isCurrent = last && (context === this._context || !last.readsContext);
    const run = isCurrent ? last : runIndicator(instance, list, context);
    if (isCurrent) run.follow(list);
    this._run = run;
    this._tellReach(instanceLabel(instance).text, run.reach);
    this._list = list;
    this._instance = instance;
    this._context = context;
    this._layer.show(instance);
    return this._readSlots();
  }

  /**
   * Calculates the newest values again if the newest bars have changed. Call before reading values. This doesn't redraw
   * the chart, because each new price does that anyway.
   */
  catchUp(): void {
    const moves = this._bars.countChanges();
    if (moves === this._moves || this._list !== this._bars.list) return;
    this._moves = moves;
    // Ignore errors, because an error thrown here would stop the whole chart.
    quietly(() => this._run?.follow(this._list));
    if (!this._readSlots()) for (const slot of this._inView?.slots ?? []) slot.renew(this._list.length - 1);
  }

  redraw(): void {
    this._layer.redraw();
  }

  /** The range of values that the pane's axis must show, or null if there are no values. */
  get range(): ValueRange | null {
    const { festerBereich, ohneSkala } = this.definition;
    if (festerBereich) return { minValue: festerBereich.min, maxValue: festerBereich.max };
    this.catchUp();
    const places = ohneSkala ? null : placesOf(this._chart, this._list);
    return places && valuesInView(this._slotsIn(places));
  }

  /** Returns true if the axis must not write this number, because the label of a level needs the space. */
  hidesFigure(value: number): boolean {
    const distance = (to: number) => Math.abs(this._y(to) - this._y(value));
    return this._writtenLevels().some((level) => distance(level.value) < this._textHeight);
  }

  nearestTo(x: number, y: number, size: Size): Near | null {
    const view = this._viewOf(size);
    return view && nearestTo(x, y, view, this._slotsIn(view).filter(isSeen), this.definition.thresholds);
  }

  private _viewOf(size: Size): PaneView | null {
    this.catchUp();
    return this._host && paneViewOf(this._chart, this._host, this._list, size);
  }

  private _slotsIn(places: BarPlaces): readonly SlotInView[] {
    const { first, last } = places;
    if (this._inView?.first !== first || this._inView.last !== last)
      this._inView = { slots: this._slots.map((slot) => slotInView(slot, places)), first, last };
    return this._inView.slots;
  }

  private _tellReach(name: string, reach: Reach): void {
    const { bars = 0 } = reach;
    // If the chart has fewer bars than an average needs (`reach.bars`), don't draw the indicator, because its values
    // would be wrong. If there are enough bars, but they begin after `reach.since`, draw the indicator, because it
    // leaves out incomplete periods by itself.
    this._isWhole = this._need(name, reach, this._instance.id) === "whole" || bars <= this._bars.list.length;
  }

  /**
   * Updates `_slots` (the lines, columns and dots to draw) if the calculated values, the settings or the number of bars
   * have changed. Returns true if so.
   */
  private _readSlots(): boolean {
    const slots = this._isWhole && this._run ? this._run.slots : NO_SLOTS;
    const source = [slots, this._instance, this._list.length];
    if (shallow(source, this._slotsSource)) return false;
    this._slotsSource = source;
    this._inView = null;
    this._slots = slots.flatMap(({ output }, at) => {
      const slot = this.definition.slots[at] as DrawnSlot["slot"];
      return output.value === NONE ? [] : drawnSlot(this.definition, this._instance, slot, output);
    });
    this._labels = this._findLabels();
    return true;
  }

  private _findLabels(): RunLabels[] {
    const { beschriftet } = this.definition;
    if (!beschriftet) return [];
    const keys = beschriftet === true ? undefined : beschriftet.slots;
    return this._slots
      .filter(({ slot }) => keys?.includes(slot.key) ?? true)
      .map(({ slot, output, colour }) => {
        const known = this._labels.find((label) => label.output === output);
        const barCount = this._list.length;
        return { slot, output, colour, barCount, runs: lineRuns(output, barCount, known) };
      });
  }

  private _y(value: number): number {
    return this._host?.priceToCoordinate(value) ?? Number.NaN;
  }

  /** The height of a text on the axis in px, including some space around the text. */
  private get _textHeight(): number {
    return this._chart.options().layout.fontSize * 1.3;
  }

  private _writtenLevels(): readonly AxisLevel[] {
    const levels = this._paneMates().flatMap((mate) => mate._levels);
    const size = { height: this._host?.getPane().getHeight() ?? 0, textHeight: this._textHeight };
    return levels.length > 0 ? readableLevels(levels, (value) => this._y(value), size) : levels;
  }

  private _paintSlots(context: Context, view: PaneView): void {
    paintLevels(context, view, this.definition.thresholds ?? [], this._chart.options().layout.textColor);
    const paper = paperColour(this._chart);
    for (const slot of this._slotsIn(view)) {
      if (!isSeen(slot)) continue;
      const { slot: key, kind, colour, width } = slot;
      // Set the default colour first, because the canvas ignores a stored colour that is invalid.
      context.strokeStyle = context.fillStyle = readableOn(paper, key.defaultColor, LINE_CONTRAST);
      if (colour !== key.defaultColor) context.strokeStyle = context.fillStyle = colour;
      context.lineWidth = width;
      if (kind === "line") paintLine(context, view, slot);
      else if (kind === "columns") paintColumns(context, view, slot);
      else paintDots(context, view, slot, Math.max(1.5, width));
    }
  }

  private _paintFills(context: Context, view: PaneView): void {
    const edge = (of: IndicatorFill["oben"]) =>
      typeof of === "number" ? of : (this._slotsIn(view).find(({ slot }) => slot.key === of)?.values ?? Number.NaN);
    for (const fill of this.definition.fuellungen ?? [])
      paintFill(context, view, [edge(fill.oben), edge(fill.unten)], fill);
  }

  private _writeLabels(room: TextRoom, context: Context, view: PaneView): void {
    const { beschriftet } = this.definition;
    const options = beschriftet && beschriftet !== true ? beschriftet : {};
    writeRunLabels(room, context, view, this._labels, options, this.textOf);
  }
}

function haveSameParams({ params }: IndicatorInstance, { params: others }: IndicatorInstance): boolean {
  const keys = new Set([...Object.keys(params), ...Object.keys(others)]);
  return [...keys].every((key) => params[key] === others[key]);
}
