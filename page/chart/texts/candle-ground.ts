import type { Candle } from "../../state/types";
import type { Box } from "../../ui/box";
import { type CandleSeries, type ChartApi, kitTime } from "../kit";
import type { Ground } from "./text-room";

/** The newest candles are the last 40, or fewer if those would need more than a quarter of the chart's width. */
const NEWEST_BARS = 40;
const NEWEST_SHARE = 0.25;

type Candles = Pick<Ground, "hasCandle" | "hasNewestCandle">;

const NONE: Candles = { hasCandle: () => false, hasNewestCandle: () => false };

/** Returns functions that say whether there are candles in an area of the chart, as it is scrolled and scaled now. */
export function candleGround(chart: ChartApi, series: CandleSeries, bars: readonly Candle[], width: number): Candles {
  const last = bars.length - 1;
  const newest = bars[last];
  const scale = chart.timeScale();
  const x = newest && scale.timeToCoordinate(kitTime(newest.time));
  if (typeof x !== "number") return NONE;
  const { barSpacing } = scale.options();
  const firstNewest = last - Math.floor(Math.min(NEWEST_BARS, (NEWEST_SHARE * width) / barSpacing));

  const has = ({ left, right, top, bottom }: Box, first: number) => {
    const prices = [series.coordinateToPrice(top), series.coordinateToPrice(bottom)].map(Number);
    const [low, high] = [Math.min(...prices), Math.max(...prices)];
    const indexAt = (at: number) => last + (at - x) / barSpacing;
    const to = Math.min(last, Math.floor(indexAt(right) + 0.5));
    for (let at = Math.max(first, 0, Math.ceil(indexAt(left) - 0.5)); at <= to; at++) {
      const bar = bars[at] as Candle;
      if (bar.low <= high && bar.high >= low) return true;
    }
    return false;
  };
  const isOnPrice = ({ top, bottom }: Box) => {
    const y = series.priceToCoordinate(newest?.close ?? 0);
    return y !== null && y > top && y < bottom;
  };
  return {
    hasCandle: (box) => isOnPrice(box) || has(box, 0),
    hasNewestCandle: (box) => has(box, firstNewest),
  };
}
