import { useEffect, useState, useSyncExternalStore } from "react";
import type { Heatmap, HeatmapFacts } from "../heatmap";

/** A heatmap that lives as long as its view, and what there is to say of it. */
export function useHeatmap<F extends HeatmapFacts, H extends Heatmap<F>>(create: () => H & Heatmap<F>): [H, F] {
  const [heatmap] = useState(create);
  useEffect(() => heatmap.start(), [heatmap]);
  return [heatmap, useSyncExternalStore(heatmap.subscribe, heatmap.getFacts)];
}
