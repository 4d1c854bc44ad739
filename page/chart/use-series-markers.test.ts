import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { CandleSeries } from "./kit";
import { useSeriesMarkers } from "./use-series-markers";

/** As much of a series as the kit's own marker layer touches. */
function seriesOf(bars: { time: number }[]) {
  const listeners = new Set<(scope: string) => void>();
  const timeScale = () => ({
    getVisibleLogicalRange: () => ({ from: 0, to: bars.length }),
    timeToIndex: (time: number) => bars.findIndex((bar) => bar.time === time),
    options: () => ({ barSpacing: 6 }),
  });
  const series = {
    data: vi.fn(() => bars),
    dataByIndex: (index: number) => bars[index] ?? null,
    subscribeDataChanged: (listener: (scope: string) => void) => void listeners.add(listener),
    unsubscribeDataChanged: (listener: (scope: string) => void) => void listeners.delete(listener),
    requestUpdate: vi.fn(),
    attachPrimitive(primitive: { attached(param: object): void; updateAllViews(): void }) {
      series.drawn = primitive;
      primitive.attached({ series: this, chart: { timeScale }, requestUpdate: series.requestUpdate });
    },
    detachPrimitive: vi.fn(),
    drawn: null as { updateAllViews(): void } | null,
    change(scope: string) {
      for (const listener of listeners) listener(scope);
      series.drawn?.updateAllViews();
    },
    listeners,
  };
  return series;
}

test("a price neither has all bars copied for the markers nor the chart drawn again, and nothing outlives them", () => {
  const series = seriesOf([{ time: 60 }, { time: 120 }]);
  const seriesRef = { current: series as unknown as CandleSeries };
  const { result, unmount } = renderHook(() => useSeriesMarkers({ seriesRef, chartVersion: 1 }));
  result.current([{ time: 120, position: "aboveBar", shape: "circle", color: "red" }]);
  series.requestUpdate.mockClear();

  series.change("update");
  expect(series.requestUpdate).not.toHaveBeenCalled();
  // Older bars were loaded: each marker has another place.
  series.change("full");
  expect(series.requestUpdate).toHaveBeenCalledOnce();
  expect(series.data).not.toHaveBeenCalled();

  unmount();
  expect(series.detachPrimitive).toHaveBeenCalledOnce();
  expect(series.listeners.size).toBe(0);
});
