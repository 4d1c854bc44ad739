import { useState } from "react";
import { quietly } from "../kit";
import { visibleBars } from "../price-chart/visible-bars";
import type { PanelRefs } from "./panel-refs";

/** Returns the chart's parts for the overlays. They stay the same objects for the panel's whole life. */
export function useChartHandles(refs: PanelRefs) {
  return useState(() => {
    const { containerRef, chartRef, seriesRef, whitespaceSeriesRef, barsRef, rendererRef, frames, prices, needs } =
      refs;
    return {
      containerRef,
      chartRef,
      seriesRef,
      whitespaceSeriesRef,
      barsRef,
      rendererRef,
      need: needs.need,
      lackingStore: needs.lacking,
      visibleBars: () => visibleBars(chartRef.current, barsRef.current),
      onFrame: frames.onFrame,
      requestFrame: frames.requestFrame,
      onPrice: prices.onPrice,
      refitPriceAxis: () => refitPriceAxis(refs),
    };
  })[0];
}

function refitPriceAxis({ seriesRef, userScaledRef }: PanelRefs): void {
  quietly(() => {
    const axis = seriesRef.current?.priceScale();
    if (axis && !axis.options().autoScale) userScaledRef.current = true;
    else if (!userScaledRef.current) axis?.applyOptions({ autoScale: true });
  });
}
