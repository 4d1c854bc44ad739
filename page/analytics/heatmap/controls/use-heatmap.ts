import { useEffect, useState, useSyncExternalStore } from "react";
import type { Heatmap, HeatmapFacts } from "../heatmap";

/** Creates a heatmap that runs while the component is mounted. Returns the heatmap and its current facts. */
export function useHeatmap<F extends HeatmapFacts, H extends Heatmap<F>>(create: () => H & Heatmap<F>): [H, F] {
  const [heatmap] = useState(create);
  useEffect(() => heatmap.start(), [heatmap]);
  return [heatmap, useSyncExternalStore(heatmap.subscribe, heatmap.getFacts)];
}
