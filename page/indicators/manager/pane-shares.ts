import type { ChartApi } from "../../chart/kit";

/** The usual height of a pane, as a share of the height of the candles' pane. */
const USUAL_SHARE = 0.3;
const MIN_CHANGE = 1e-6;

/**
 * The heights of the panes that the user has resized, by indicator id, as shares of the height of the candles' pane.
 * They are kept when a chart is closed and created again.
 */
const dragged = new Map<string, number>();

/** A pane below the candles, with the ids of all indicators in it. */
export interface IndicatorPane {
  index: number;
  ids: readonly string[];
}

/** Sets the heights of a chart's panes. All panes have the same height, unless the user has resized them. */
export class PaneShares {
  /** The height that this class gave each indicator's pane. If it has changed since, the user has resized the pane. */
  private readonly _given = new Map<string, number>();

  constructor(private readonly _chart: ChartApi) {}

  /** Stores the heights that the user has changed. Call before panes are added or removed, or the chart is removed. */
  noteDragged(panes: readonly IndicatorPane[]): void {
    const all = this._chart.panes();
    const whole = all[0]?.getStretchFactor() ?? 0;
    for (const { index, ids } of panes) {
      const factor = all[index]?.getStretchFactor();
      const given = ids.map((id) => this._given.get(id)).find((one) => one !== undefined);
      if (factor === undefined || given === undefined || !(whole > 0)) continue;
      if (Math.abs(factor - given) > MIN_CHANGE) for (const id of ids) dragged.set(id, factor / whole);
    }
  }

  share(panes: readonly IndicatorPane[]): void {
    const all = this._chart.panes();
    const whole = all[0]?.getStretchFactor() ?? 0;
    const shares = paneShares(panes.map(({ ids }) => ids.map((id) => dragged.get(id)).find(Boolean) ?? null));
    this._given.clear();
    for (const [at, { index, ids }] of panes.entries()) {
      const factor = whole * (shares[at] ?? USUAL_SHARE);
      all[index]?.setStretchFactor(factor);
      for (const id of ids) this._given.set(id, factor);
    }
  }
}

/**
 * Returns the heights of the panes, as shares of the height of the candles' pane. `chosen` contains the shares that the
 * user has set, and null for all other panes. These other panes become smaller if all panes together would be higher
 * than the candles' pane.
 */
export function paneShares(chosen: readonly (number | null)[]): number[] {
  const taken = chosen.reduce<number>((sum, share) => sum + (share ?? 0), 0);
  const others = chosen.filter((share) => share === null).length;
  const share = Math.min(USUAL_SHARE, Math.max(USUAL_SHARE, 1 - taken) / others);
  return chosen.map((own) => own ?? share);
}
