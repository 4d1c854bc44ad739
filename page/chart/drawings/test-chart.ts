import type { BarsAhead } from "../../state/accounts/account-clock";
import type { ChartContext } from "./place-drawing";

const BAR_PX = 10;

/** Creates a fake chart with a bar every 10 px. The top is at the price 1000, and each px is one unit of price. */
export function chartOf(times: readonly number[], width = 600, height = 400, ahead: BarsAhead = 0): ChartContext {
  const scale = {
    width: () => width,
    timeToIndex(time: number, nearest: boolean) {
      const at = times.findIndex((one) => one >= time);
      return times[at] === time ? at : nearest ? (at < 0 ? times.length - 1 : at) : null;
    },
    logicalToCoordinate: (position: number) => (position + 0.5) * BAR_PX,
    coordinateToLogical: (x: number) => Math.floor(x / BAR_PX),
    coordinateToTime: (x: number) => times[Math.floor(x / BAR_PX)] ?? null,
  };
  const chart = {
    timeScale: () => scale,
    paneSize: () => ({ width, height }),
    options: () => ({ layout: { background: { color: "#000000" } } }),
    applyOptions: () => {},
  };
  const series = {
    priceToCoordinate: (price: number) => 1000 - price,
    coordinateToPrice: (y: number) => 1000 - y,
    attachPrimitive: () => {},
    detachPrimitive: () => {},
    priceFormatter: () => ({ format: String }),
  };
  return { chart, series, width: () => width, height: () => height, ahead: () => ahead } as unknown as ChartContext;
}
