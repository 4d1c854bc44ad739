import type { ChartHandles, ChartIndicators, IndicatorHit } from "../../chart/contract";
import { type CandleSeries, type ChartApi, quietly } from "../../chart/kit";
import type { IndicatorContext } from "../../feeds/maths/study";
import type { Candle } from "../../state/types";
import { awakeNow } from "../../state/when";
import { findIndicatorDef } from "../catalogue";
import type { IndicatorInstance } from "../indicator-store";
import { DrawnIndicator } from "./drawn-indicator";
import { FollowedBars } from "./followed-bars";
import { describeIndicatorHit } from "./hover/hit-texts";
import type { Near } from "./hover/nearest";
import { PaneAnchor } from "./pane-anchor";
import { type IndicatorPane, PaneShares } from "./pane-shares";

interface Entry {
  drawn: DrawnIndicator;
  /** An invisible series that keeps the indicator's pane open. Null if the indicator is drawn over the candles. */
  anchor: PaneAnchor | null;
  isShared: boolean;
}

/** The longest time to calculate without a break, so that the page stays responsive while many indicators start. */
const MAX_MS_AT_ONCE = 30;

/** Draws the indicators of one chart and keeps them up to date. */
export class IndicatorManager implements ChartIndicators {
  /** The indicators by id, in the order in which they were added to this chart. */
  private readonly _entries = new Map<string, Entry>();
  private readonly _bars = new FollowedBars();
  private _context: IndicatorContext | null = null;
  private _rest: ReturnType<typeof setTimeout> | undefined;
  private readonly _shares: PaneShares;

  constructor(
    private readonly _chart: ChartApi,
    private readonly _candles: CandleSeries,
    private readonly _need: ChartHandles["need"],
  ) {
    this._shares = new PaneShares(_chart);
    _candles.subscribeDataChanged(this._goOn);
  }

  setKontext(context: IndicatorContext): void {
    if (JSON.stringify(context) !== JSON.stringify(this._context)) this._context = context;
  }

  sync(instances: readonly IndicatorInstance[], bars: readonly Candle[]): void {
    this._bars.follow(bars);
    const before = this._anchors();
    this._shares.noteDragged(this._panes());
    for (const [id, entry] of this._entries) {
      const instance = instances.find((wanted) => wanted.id === id);
      if (!instance || (entry.anchor && sharesPane(instance) !== entry.isShared)) this._remove(id, entry);
    }
    // Add all new panes before their heights are set, because each new pane changes the heights of the others.
    for (const instance of instances) if (!this._entries.has(instance.id)) attempt(instance, () => this._add(instance));
    this._orderPanes(instances);
    // Set the heights again if the panes may have changed. To find out, compare the anchors: each indicator below the
    // candles has one, and gets a new one when it moves to another pane.
    const anchors = this._anchors();
    if (anchors.length !== before.length || anchors.some((anchor, at) => anchor !== before[at]))
      this._shares.share(this._panes());
    this._show(instances);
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
    clearTimeout(this._rest);
    this._shares.noteDragged(this._panes());
  }

  dispose(): void {
    clearTimeout(this._rest);
    quietly(() => this._candles.unsubscribeDataChanged(this._goOn));
    quietly(() => this._shares.noteDragged(this._panes()));
    for (const [id, entry] of this._entries) this._remove(id, entry);
  }

  /** Calculates the values for a new bar immediately, because the bar is drawn before `sync` is called. */
  private readonly _goOn = (): void => {
    if (!this._bars.addNewBars()) return;
    for (const { drawn } of this._entries.values()) drawn.catchUp();
    this._moveAnchors();
  };

  private _show(instances: readonly IndicatorInstance[]): void {
    clearTimeout(this._rest);
    const start = awakeNow();
    let done = 0;
    let isOther = false;
    while (done < instances.length && awakeNow() - start < MAX_MS_AT_ONCE) {
      const instance = instances[done++] as IndicatorInstance;
      attempt(instance, () => {
        if (this._entries.get(instance.id)?.drawn.show(instance, this._context)) isOther = true;
      });
    }
    if (done < instances.length) this._rest = setTimeout(() => this._show(instances.slice(done)));
    if (!isOther) return;
    this._moveAnchors();
    this._entries.values().next().value?.drawn.redraw();
  }

  private _add(instance: IndicatorInstance): void {
    const definition = findIndicatorDef(instance.defId);
    if (!definition) return;
    const isShared = sharesPane(instance);
    const mates = () => (isShared ? this._sharing().map((entry) => entry.drawn) : [drawn]);
    const drawn: DrawnIndicator = new DrawnIndicator(this._chart, this._bars, definition, instance, this._need, mates);
    const anchor = definition.target === "subpane" ? this._addAnchor(drawn, isShared) : null;
    drawn.attach(anchor?.series ?? this._candles);
    this._entries.set(instance.id, { drawn, anchor, isShared });
  }

  private _sharing(): Entry[] {
    return [...this._entries.values()].filter(({ anchor, isShared }) => anchor && isShared);
  }

  private _addAnchor(drawn: DrawnIndicator, isShared: boolean): PaneAnchor {
    const [sharing] = isShared ? this._sharing() : [];
    if (sharing) return new PaneAnchor(this._chart, paneOf(sharing.anchor), drawn);
    return new PaneAnchor(this._chart, this._chart.panes().length, drawn);
  }

  private _anchors(): PaneAnchor[] {
    return [...this._entries.values()].flatMap(({ anchor }) => anchor ?? []);
  }

  /** Returns the panes with indicators, from top to bottom. */
  private _panes(): IndicatorPane[] {
    const entries = [...this._entries].flatMap(([id, { anchor }]) => (anchor ? [{ id, index: paneOf(anchor) }] : []));
    const indexes = [...new Set(entries.map(({ index }) => index))].sort((a, b) => a - b);
    return indexes.map((index) => ({
      index,
      ids: entries.flatMap((entry) => (entry.index === index ? [entry.id] : [])).sort(),
    }));
  }

  /** Sorts the panes by the order of the indicators in the list. */
  private _orderPanes(instances: readonly IndicatorInstance[]): void {
    const anchors = instances.flatMap(({ id }) => this._entries.get(id)?.anchor ?? []);
    let place = 1;
    for (const anchor of anchors) {
      const index = paneOf(anchor);
      // Skip a pane that is already in place because an earlier indicator shares it.
      if (index < place) continue;
      // Swap neighbours instead of moving the pane, because the chart library can't move a pane that wasn't drawn yet.
      for (let at = index; at > place; at--) this._chart.swapPanes(at - 1, at);
      place++;
    }
  }

  /** Removes an indicator. If its pane is then empty, the chart library removes the pane automatically. */
  private _remove(id: string, { drawn, anchor }: Entry): void {
    this._entries.delete(id);
    drawn.detach();
    if (anchor) quietly(() => this._chart.removeSeries(anchor.series));
  }

  private _moveAnchors(): void {
    const newest = this._bars.list.at(-1);
    for (const { anchor } of this._entries.values()) quietly(() => anchor?.moveTo(newest));
  }
}

/** Logs an error instead of throwing it, so that the other indicators are still drawn. */
function attempt({ defId }: IndicatorInstance, step: () => void): void {
  try {
    step();
  } catch (error) {
    console.error("[indicators] sync failed", defId, error);
  }
}

const sharesPane = ({ params }: IndicatorInstance) => params.fenster === "gemeinsam";

/** Returns the current index of an anchor's pane. The index changes when a pane above is removed, so don't store it. */
const paneOf = (anchor: PaneAnchor | null) => anchor?.series.getPane().paneIndex() ?? 0;
