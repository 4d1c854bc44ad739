import type { ChartApi } from "../../chart/kit";

/** Of the candles' height, for a pane below them that has room enough. */
const USUAL_SHARE = 0.3;
const MIN_CHANGE = 1e-6;

/** What the user gave the panes, by their indicators: another timeframe is another chart, and a hidden one comes back. */
const dragged = new Map<string, number>();

/** A pane below the candles, with the ids of all indicators in it. */
export interface IndicatorPane {
  index: number;
  ids: readonly string[];
}

/** The heights of a chart's panes: equal ones, but for those that the user has dragged. */
export class PaneShares {
  /** By indicator. What a pane has beyond that, the user gave it. */
  private readonly _given = new Map<string, number>();

  constructor(private readonly _chart: ChartApi) {}

  /** To be called before panes come or go, and before the chart does. */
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

/** Of the candles' height; null for those that the user hasn't dragged. Together these never make the panes the larger part. */
export function paneShares(chosen: readonly (number | null)[]): number[] {
  const taken = chosen.reduce<number>((sum, share) => sum + (share ?? 0), 0);
  const others = chosen.filter((share) => share === null).length;
  const share = Math.min(USUAL_SHARE, Math.max(USUAL_SHARE, 1 - taken) / others);
  return chosen.map((own) => own ?? share);
}
