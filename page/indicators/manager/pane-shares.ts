import type { ChartApi } from "../../chart/kit";

/** The usual height of a pane, as a share of the height of the candles' pane. */
const USUAL_SHARE = 0.3;
const MIN_CHANGE = 1e-6;

/**
 * The heights of all panes of charts on which the user has resized one, by indicator id, as shares of the height of the
 * candles' pane. They are kept when a chart is closed and created again.
 */
const kept = new Map<string, number>();

/** A pane below the candles, with the ids of all indicators in it. */
export interface IndicatorPane {
  index: number;
  ids: readonly string[];
}

/** Sets the heights of a chart's panes. All panes have the same height, unless the user has resized one. */
export class PaneShares {
  /** The share that this class gave each indicator's pane. If one has changed since, the user has resized a pane. */
  private readonly _given = new Map<string, number>();

  constructor(private readonly _chart: ChartApi) {}

  /** Stores the heights if the user has changed one. Call before panes are added or removed, or the chart is removed. */
  noteDragged(panes: readonly IndicatorPane[]): void {
    const [whole = 0, ...factors] = this._chart.panes().map((pane) => pane.getStretchFactor());
    const shares = panes.flatMap(({ index, ids }) => ids.map((id) => [id, (factors[index - 1] ?? 0) / whole] as const));
    if (shares.some(([id, share]) => Math.abs(share - (this._given.get(id) ?? share)) > MIN_CHANGE))
      for (const [id, share] of shares) kept.set(id, share);
  }

  share(panes: readonly IndicatorPane[]): void {
    const all = this._chart.panes();
    const whole = all[0]?.getStretchFactor() ?? 0;
    const shares = paneShares(panes.map(({ ids }) => ids.map((id) => kept.get(id)).find(Boolean) ?? null));
    this._given.clear();
    for (const [at, { index, ids }] of panes.entries()) {
      const share = shares[at] ?? USUAL_SHARE;
      all[index]?.setStretchFactor(whole * share);
      for (const id of ids) this._given.set(id, share);
    }
  }
}

/**
 * Returns the heights of the panes, as shares of the height of the candles' pane. `chosen` contains the shares that are
 * kept, and null for all other panes. These other panes become smaller if all panes together would be higher
 * than the candles' pane.
 */
export function paneShares(chosen: readonly (number | null)[]): number[] {
  const taken = chosen.reduce<number>((sum, share) => sum + (share ?? 0), 0);
  const others = chosen.filter((share) => share === null).length;
  const share = Math.min(USUAL_SHARE, Math.max(USUAL_SHARE, 1 - taken) / others);
  return chosen.map((own) => own ?? share);
}
