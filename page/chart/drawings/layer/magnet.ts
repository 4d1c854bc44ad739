import type { BarsAhead } from "../../../state/accounts/account-clock";
import type { MagnetMode } from "../../../state/settings-store";
import type { Candle } from "../../../state/types";
import { barTimeOf, utcOfBarTime } from "../../bar-time";
import { lastBarAt } from "../../last-bar-at";
import type { DrawingPoint } from "../drawing";

const WEAK_RADIUS_PX = 30;

export interface Snapped {
  punkt: DrawingPoint;
  gefangen: boolean;
}

/**
 * Moves a point to the nearest bar and to its open, high, low or close, whichever is nearest. The weak magnet does this
 * only if that price is near the point.
 */
export function magnetSnap(
  punkt: DrawingPoint,
  bars: readonly Candle[],
  mode: MagnetMode,
  priceToY: (price: number) => number | null,
  /** How far the clock of the bars is ahead of UTC (see `BarsAhead`). The time of `punkt` is in UTC. */
  ahead: BarsAhead = 0,
): Snapped {
  const free = { punkt, gefangen: false };
  const time = barTimeOf(punkt.time, ahead);
  const bar = mode === "aus" || isBehindBars(time, bars) ? undefined : nearestBar(bars, time);
  if (!bar) return free;
  let price = bar.open;
  for (const other of [bar.high, bar.low, bar.close])
    if (Math.abs(other - punkt.price) < Math.abs(price - punkt.price)) price = other;
  if (mode === "schwach") {
    const [from, to] = [priceToY(punkt.price), priceToY(price)];
    if (from === null || to === null || Math.abs(from - to) > WEAK_RADIUS_PX) return free;
  }
  return { punkt: { time: utcOfBarTime(bar.time, ahead), price }, gefangen: true };
}

function isBehindBars(time: number, bars: readonly Candle[]): boolean {
  const last = bars.at(-1)?.time ?? 0;
  return time > last + Math.max(0, last - (bars.at(-2)?.time ?? last)) / 2;
}

/** Returns the bar nearest to `time`. If two bars are equally near, returns the earlier one. */
function nearestBar(bars: readonly Candle[], time: number): Candle | undefined {
  const at = Math.max(0, lastBarAt(bars, time));
  const [bar, next] = [bars[at], bars[at + 1]];
  return bar && next && next.time - time < Math.abs(time - bar.time) ? next : bar;
}
