import { useEffect } from "react";
import { create } from "zustand";

const MAIN_CHART = "chart-main";

interface OpenCharts {
  ids: readonly string[];
}

const OpenChartsStore = create<OpenCharts>(() => ({ ids: [] }));

const mainOf = ({ ids }: OpenCharts): string => (ids.includes(MAIN_CHART) ? MAIN_CHART : (ids[0] ?? MAIN_CHART));

/** What the toolbar and the menu mean by "the chart". In a layout without the main one that is its first. */
export const useMainChart = (): string => OpenChartsStore(mainOf);
export const isMainChart = (panelId: string): boolean => mainOf(OpenChartsStore.getState()) === panelId;

export function useOpenChart(panelId: string): void {
  useEffect(() => {
    OpenChartsStore.setState(({ ids }) => ({ ids: [...ids, panelId] }));
    return () => OpenChartsStore.setState(({ ids }) => ({ ids: ids.filter((id) => id !== panelId) }));
  }, [panelId]);
}
