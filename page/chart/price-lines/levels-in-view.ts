import type { AutoscaleInfoProvider } from "lightweight-charts";
import { useEffect, useRef } from "react";
import type { ChartHandles } from "../contract";
import { quietly } from "../kit";
import type { FittedLevel } from "../line-groups";

interface PriceRange {
  minValue: number;
  maxValue: number;
}

/**
 * The price axis includes a new level only up to a certain distance from the candles. A level that it already includes
 * may be this many times further away. Otherwise, the axis could jump back and forth at the limit.
 */
const KEPT = 1.2;

/**
 * An extended end of the axis may lie behind the level by up to this share of the candles' range, so that it stays where
 * it is while the level moves back and forth. The target of an unsent order moves with each price. Without this, all
 * candles and labels would move with it, away from the pointer of a user who is about to drag the stop.
 */
const SPARE = 0.1;

/** Extends the range of the price axis to levels near the visible candles, so that the user can see and drag a stop. */
export class LevelsInView {
  private _shown: ReadonlySet<number> = new Set();
  private _last: PriceRange = { minValue: Number.NaN, maxValue: Number.NaN };

  widen({ minValue, maxValue }: PriceRange, levels: readonly FittedLevel[]): PriceRange {
    const height = maxValue - minValue;
    const isNear = ({ price, reach }: FittedLevel) =>
      Math.max(minValue - price, price - maxValue) <= height * reach * (this._shown.has(price) ? KEPT : 1);
    const near = levels.filter(isNear).map(({ price }) => price);
    this._shown = new Set(near);
    const [low, high] = [Math.min(minValue, ...near), Math.max(maxValue, ...near)];
    const last = this._last;
    // Nearer to the candles, the spare part shrinks. Otherwise, the axis would jump when the level reaches the candles.
    const spare = (outside: number) => Math.min(outside, height * SPARE);
    this._last = {
      minValue: last.minValue < low ? Math.max(last.minValue, low - spare(minValue - low)) : low,
      maxValue: last.maxValue > high ? Math.min(last.maxValue, high + spare(high - maxValue)) : high,
    };
    return this._last;
  }
}

/**
 * Extends the visible price range so that it includes the levels near the candles. During a drag, changed levels are
 * ignored, because a new price range would move the dragged level away from the pointer.
 */
export function useLevelsInView(
  { seriesRef, containerRef, chartVersion }: Pick<ChartHandles, "seriesRef" | "containerRef" | "chartVersion">,
  levels: readonly FittedLevel[],
  dragging: boolean,
): void {
  const latest = useRef(levels);
  if (!dragging) latest.current = levels;
  useEffect(() => {
    const view = new LevelsInView();
    const autoscaleInfoProvider: AutoscaleInfoProvider = (original) => {
      const info = original();
      if (!info?.priceRange) return info;
      // Leave space for the buttons at the top of the chart, because they would cover the highest candles.
      const buttons = containerRef.current?.parentElement?.style.getPropertyValue("--top-buttons");
      const { above, below } = info.margins ?? { above: 0, below: 0 };
      const margins = { above: above + Number.parseFloat(buttons || "0"), below };
      return { priceRange: view.widen(info.priceRange, latest.current), margins };
    };
    quietly(() => seriesRef.current?.applyOptions({ autoscaleInfoProvider }));
  }, [seriesRef, containerRef, chartVersion]);
}
