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

/** Extends the range of the price axis to levels near the visible candles, so that the user can see and drag a stop. */
export class LevelsInView {
  private _shown: ReadonlySet<number> = new Set();

  widen({ minValue, maxValue }: PriceRange, levels: readonly FittedLevel[]): PriceRange {
    const height = maxValue - minValue;
    const isNear = ({ price, reach }: FittedLevel) =>
      Math.max(minValue - price, price - maxValue) <= height * reach * (this._shown.has(price) ? KEPT : 1);
    const near = levels.filter(isNear).map(({ price }) => price);
    this._shown = new Set(near);
    return { minValue: Math.min(minValue, ...near), maxValue: Math.max(maxValue, ...near) };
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
