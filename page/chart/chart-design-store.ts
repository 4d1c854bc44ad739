import { useMemo } from "react";
import { isRecord } from "../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../state/storage/create-store";

/** The look of a chart. What is missing is the chart's own default, which comes from the theme. */
export interface ChartDesign {
  showGrid?: boolean;
  /** Wins over the general setting. */
  watermark?: boolean;
  background?: string;
  axisColor?: string;
  crosshairColor?: string;
  crosshairWidth?: number;
  /** Bodies and wicks of rising and falling candles. */
  bull?: string;
  bear?: string;
  bullWick?: string;
  bearWick?: string;
}

/** This chart, every open chart, or all charts that have no design of their own. */
export type ChartDesignScope = "this" | "all" | "global";

interface ChartDesignState {
  global: ChartDesign;
  byPanel: Record<string, ChartDesign>;
  /** The mounted chart panels, in the order in which they came. */
  openPanels: string[];
  /** What the settings dialog of a panel shows while it is edited. */
  vorschau: Record<string, ChartDesign>;
  setVorschau(panelId: string, design: ChartDesign | null): void;
  registerPanel(panelId: string): void;
  unregisterPanel(panelId: string): void;
  apply(panelId: string, design: ChartDesign, scope: ChartDesignScope): void;
  reset(panelId: string, scope: ChartDesignScope): void;
}

export const EMPTY_CHART_DESIGN: Readonly<ChartDesign> = Object.freeze({});

export const ChartDesignStore = createPersistedStore<ChartDesignState>(
  {
    key: "brantel-chart-design-v1",
    version: 1,
    stored: ({ global, byPanel }) => ({ global, byPanel }),
    merge: (stored, initial) => ({
      ...initial,
      global: isRecord(stored) && isRecord(stored.global) ? stored.global : {},
      byPanel: repairEntries(stored, "byPanel", (design) => (isRecord(design) ? design : undefined)),
    }),
  },
  (set) => ({
    global: {},
    byPanel: {},
    openPanels: [],
    vorschau: {},
    setVorschau: (panelId, design) =>
      set(({ vorschau }) => ({
        vorschau: design ? { ...vorschau, [panelId]: { ...design } } : without(vorschau, [panelId]),
      })),
    registerPanel: (panelId) =>
      set((state) => (state.openPanels.includes(panelId) ? state : { openPanels: [...state.openPanels, panelId] })),
    unregisterPanel: (panelId) =>
      set(({ openPanels }) => ({ openPanels: openPanels.filter((open) => open !== panelId) })),
    apply: (panelId, design, scope) =>
      set(({ byPanel, openPanels }) => {
        if (scope === "global") return { global: { ...design }, byPanel: without(byPanel, [panelId]) };
        const panels = scope === "all" && openPanels.length > 0 ? openPanels : [panelId];
        return { byPanel: { ...byPanel, ...Object.fromEntries(panels.map((panel) => [panel, { ...design }])) } };
      }),
    reset: (panelId, scope) =>
      set(({ byPanel, openPanels }) =>
        scope === "global"
          ? { global: {}, byPanel: {} }
          : { byPanel: without(byPanel, scope === "all" ? openPanels : [panelId]) },
      ),
  }),
);

/** What a chart panel draws with. */
export function useEffectiveChartDesign(panelId: string): Readonly<ChartDesign> {
  const global = ChartDesignStore((state) => state.global);
  const own = ChartDesignStore((state) => state.byPanel[panelId]);
  const preview = ChartDesignStore((state) => state.vorschau[panelId]);
  return useMemo(() => {
    if (preview) return preview;
    if (own) return { ...global, ...own };
    return Object.keys(global).length > 0 ? global : EMPTY_CHART_DESIGN;
  }, [global, own, preview]);
}

function without(designs: Record<string, ChartDesign>, panelIds: readonly string[]): Record<string, ChartDesign> {
  return Object.fromEntries(Object.entries(designs).filter(([panelId]) => !panelIds.includes(panelId)));
}
