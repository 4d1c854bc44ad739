import { type ChartContext, pixelToPoint } from "../../chart/drawings/place-drawing";
import { lastBarAt } from "../../chart/last-bar-at";
import type { Candle } from "../../state/types";
import type { TextBox } from "./formation-labels";

/** Whether a candle stands in a part of the chart, or the line of the newest one's price, which would cross a text out. */
export function hasCandle(context: ChartContext, bars: readonly Candle[], { left, right, top, bottom }: TextBox) {
  const from = pixelToPoint(context, { x: left, y: top });
  const to = pixelToPoint(context, { x: right, y: bottom });
  if (!from || !to) return false;
  const newest = bars.at(-1);
  if (newest && newest.close <= from.price && newest.close >= to.price) return true;
  for (let index = Math.max(0, lastBarAt(bars, from.time)); index < bars.length; index++) {
    const bar = bars[index] as Candle;
    if (bar.time > to.time) return false;
    if (bar.low <= from.price && bar.high >= to.price) return true;
  }
  return false;
}
