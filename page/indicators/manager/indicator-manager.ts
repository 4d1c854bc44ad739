import type { ChartIndicators, IndicatorContext, IndicatorHit } from "../../chart/contract";
import { type CandleSeries, type ChartApi, quietly } from "../../chart/kit";
import type { Candle } from "../../state/types";
import { findIndicatorDef } from "../catalogue";
import type { IndicatorInstance } from "../indicator-store";
import { DrawnIndicator } from "./drawn-indicator";
import { FollowedBars } from "./followed-bars";
import { describeIndicatorHit } from "./hover/hit-texts";
import type { Near } from "./hover/nearest";
import { PaneAnchor } from "./pane-anchor";
import { makeRoomForPane, rememberShare } from "./pane-shares";

interface Entry {
  drawn: DrawnIndicator;
  /** Null for what is drawn over the candles. */
  anchor: PaneAnchor | null;
  isShared: boolean;
}

/** Keeps the indicators of one chart drawn. */
export class IndicatorManager implements ChartIndicators {
  /** In the order in which they came. */
  private readonly _entries = new Map<string, Entry>();
  private readonly _bars = new FollowedBars();
  private _context: IndicatorContext | null = null;

  constructor(
    private readonly _chart: ChartApi,
    private readonly _candles: CandleSeries,
  ) {}

  setKontext(context: IndicatorContext): void {
    if (JSON.stringify(context) !== JSON.stringify(this._context)) this._context = context;
  }

  sync(instances: readonly IndicatorInstance[], bars: readonly Candle[]): void {
    const goesOn = this._bars.follow(bars);
    for (const [id, entry] of this._entries) {
      const instance = instances.find((wanted) => wanted.id === id);
      if (!instance || (entry.anchor && sharesPane(instance) !== entry.isShared)) this._remove(id, entry);
    }
    for (const instance of instances) {
      try {
        const entry = this._entries.get(instance.id) ?? this._add(instance);
        entry?.drawn.show(instance, this._context, goesOn);
      } catch (error) {
        console.error("[indicators] sync failed", instance.defId, error);
      }
    }
    this._redraw();
  }

  hitAt(paneIndex: number, x: number, y: number): IndicatorHit | null {
    const size = { width: this._chart.timeScale().width(), height: this._chart.panes()[paneIndex]?.getHeight() ?? 0 };
    let best: { near: Near; drawn: DrawnIndicator } | null = null;
    for (const { drawn, anchor } of this._entries.values()) {
      const near = paneOf(anchor) === paneIndex ? drawn.nearestTo(x, y, size) : null;
      if (near && near.distance <= (best?.near.distance ?? near.distance)) best = { near, drawn };
    }
    if (!best) return null;
    const { near, drawn } = best;
    return describeIndicatorHit(drawn.definition, drawn.instance, near, drawn.textOf);
  }

  leave(): void {
    for (const [id, { anchor }] of this._entries) if (anchor) rememberShare(this._chart, id, paneOf(anchor));
  }

  dispose(): void {
    for (const [id, entry] of this._entries) this._remove(id, entry);
  }

  private _add(instance: IndicatorInstance): Entry | undefined {
    const definition = findIndicatorDef(instance.defId);
    if (!definition) return undefined;
    const drawn = new DrawnIndicator(this._chart, this._bars, definition, instance);
    const isShared = sharesPane(instance);
    const anchor = definition.target === "subpane" ? this._addAnchor(drawn, isShared) : null;
    drawn.attach(anchor?.series ?? this._candles);
    const entry = { drawn, anchor, isShared };
    this._entries.set(instance.id, entry);
    return entry;
  }

  private _addAnchor(drawn: DrawnIndicator, isShared: boolean): PaneAnchor {
    const sharing = isShared && [...this._entries.values()].find((entry) => entry.anchor && entry.isShared);
    if (sharing) return new PaneAnchor(this._chart, paneOf(sharing.anchor), drawn);
    const anchor = new PaneAnchor(this._chart, this._chart.panes().length, drawn);
    makeRoomForPane(this._chart, drawn.instance.id);
    return anchor;
  }

  /** A pane goes with its last series. */
  private _remove(id: string, { drawn, anchor }: Entry): void {
    this._entries.delete(id);
    if (anchor) quietly(() => rememberShare(this._chart, id, paneOf(anchor)));
    drawn.detach();
    if (anchor) quietly(() => this._chart.removeSeries(anchor.series));
  }

  private _redraw(): void {
    const newest = this._bars.list.at(-1);
    for (const { anchor } of this._entries.values()) quietly(() => anchor?.moveTo(newest));
    this._entries.values().next().value?.drawn.redraw();
  }
}

const sharesPane = ({ params }: IndicatorInstance) => params.fenster === "gemeinsam";

/** Asked for each time, as panes move up when one above them goes. */
const paneOf = (anchor: PaneAnchor | null) => anchor?.series.getPane().paneIndex() ?? 0;
