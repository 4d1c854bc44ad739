import { useEffect } from "react";

/**
 * Refits the price axis when the levels on the chart change, but not under the user's pointer. `prices` are those of
 * stops, targets and entries that should stay in view.
 */
export function useAxisFollowsLines(
  refitPriceAxis: () => void,
  prices: readonly (number | null | undefined)[],
  dragging: boolean,
): void {
  const levels = [...new Set(prices.filter((price) => (price ?? 0) > 0))].sort().join();
  useEffect(() => {
    if (!dragging) refitPriceAxis();
  }, [levels, dragging, refitPriceAxis]);
}
