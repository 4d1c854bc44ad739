import type { PriceLine } from "../contract";
import { type Band, layoutPriceLinePills, type PillPlace } from "./pill-layout";

interface Pill extends PillPlace {
  element: HTMLElement;
  /** What its style says; undefined before the first time. */
  shownAt: number | null | undefined;
}

const DEFAULT_HEIGHT = 18;

/**
 * Puts the pills where their prices are. Called at every frame in which the chart moves, so it only reads coordinates and
 * writes what has changed.
 */
export class PillPlacer {
  private readonly _pills = new Map<string, Pill>();
  private _lines: readonly PriceLine[] = [];
  private _paneHeight = 0;
  private _free: Band = { top: 0, bottom: 0 };
  private _stale = true;

  add(id: string, element: HTMLElement): () => void {
    const pill: Pill = { element, y: null, height: 0, shownAt: undefined };
    this._pills.set(id, pill);
    this._stale = true;
    return () => {
      if (this._pills.get(id) === pill) this._pills.delete(id);
      this._stale = true;
    };
  }

  /** The text size has changed. */
  measureAgain(): void {
    for (const pill of this._pills.values()) pill.height = 0;
    this._stale = true;
  }

  /** The dragged pill follows the pointer, and none makes room for it. */
  place(
    lines: readonly PriceLine[],
    yOf: (price: number) => number | null,
    paneHeight: number,
    free: Band,
    dragged: { id: string | null; y: number | null },
  ): void {
    let moved = this._stale || lines !== this._lines || paneHeight !== this._paneHeight;
    if (free.top !== this._free.top || free.bottom !== this._free.bottom) moved = true;
    for (const line of lines) {
      const pill = this._pills.get(line.id);
      if (!pill) continue;
      const y = (line.id === dragged.id ? dragged.y : null) ?? yOf(line.price);
      if (y !== pill.y) moved = true;
      pill.y = y;
    }
    if (!moved) return;
    this._lines = lines;
    this._paneHeight = paneHeight;
    this._free = free;
    this._stale = false;

    const pills = lines.flatMap(({ id }) => (id === dragged.id ? [] : (this._pills.get(id) ?? [])));
    for (const pill of pills) pill.height ||= pill.element.offsetHeight || DEFAULT_HEIGHT;
    const places = layoutPriceLinePills(pills, paneHeight, free);
    for (const [at, pill] of pills.entries()) show(pill, places[at] ?? null);
    const held = dragged.id === null ? undefined : this._pills.get(dragged.id);
    if (held) show(held, held.y);
  }
}

function show(pill: Pill, place: number | null): void {
  const at = place === null ? null : Math.round(place);
  if (at === pill.shownAt) return;
  pill.shownAt = at;
  const { style } = pill.element;
  style.visibility = at === null ? "hidden" : "visible";
  if (at !== null) style.transform = `translateY(${at}px) translateY(-50%)`;
}
