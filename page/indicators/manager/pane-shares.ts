import type { ChartApi } from "../../chart/kit";

/** Of the candles' height, for a new pane below them. */
const NEW_SHARE = 0.3;

/** What the user gave the panes, by their indicators: another timeframe is another chart, and a hidden one comes back. */
const remembered = new Map<string, number>();

/** Gives the last pane of the chart its height. Panes together never take more than the candles keep, unless the user did. */
export function makeRoomForPane(chart: ChartApi, key: string): void {
  const [candles, ...panes] = chart.panes();
  const added = panes.pop();
  if (!candles || !added) return;
  const whole = candles.getStretchFactor();
  const share = remembered.get(key);
  if (share !== undefined) {
    added.setStretchFactor(share * whole);
    return;
  }
  const factors = [...panes.map((pane) => pane.getStretchFactor()), NEW_SHARE * whole];
  for (const [at, factor] of squeezedShares(factors, whole).entries()) (panes[at] ?? added).setStretchFactor(factor);
}

/** The last one is new: it takes its room from the others once they reach the height of the candles. */
export function squeezedShares(factors: readonly number[], candles: number): number[] {
  const sum = (list: readonly number[]) => list.reduce((total, factor) => total + factor, 0);
  const room = Math.max(candles, sum(factors.slice(0, -1)));
  const scale = Math.min(1, room / sum(factors));
  return factors.map((factor) => factor * scale);
}

export function rememberShare(chart: ChartApi, key: string, paneIndex: number): void {
  const [candles, pane] = [chart.panes()[0], chart.panes()[paneIndex]];
  if (candles && pane) remembered.set(key, pane.getStretchFactor() / candles.getStretchFactor());
}
