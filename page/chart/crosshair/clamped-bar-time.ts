import type { Candle } from "../../state/types";
import { lastBarAt } from "../last-bar-at";

/** The time of the bar that ran at an instant, or of the nearest one; null without bars. Ascending, in seconds. */
export function clampedBarTime(bars: readonly Pick<Candle, "time">[], time: number): number | null {
  return bars[Math.max(0, lastBarAt(bars, time))]?.time ?? null;
}
