import { useMemo } from "react";
import { isRecord } from "../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../state/storage/create-store";

/**
 * The look that the user has chosen for a chart. For missing values, the chart uses defaults, mostly from the theme.
 */
export interface ChartDesign {
  showGrid?: boolean;
  /** Overrides the general setting for watermarks. */
  watermark?: boolean;
  background?: string;
  axisColor?: string;
  crosshairColor?: string;
  crosshairWidth?: number;
  /** The colours of rising (bull) and falling (bear) candles. By default, the wicks have the colour of the bodies. */
  bull?: string;
  bear?: string;
  bullWick?: string;
  bearWick?: string;
}

/**
 * The charts that a change applies to: only this chart, all open charts, or all charts without a design of their own.
 */
export type ChartDesignScope = "this" | "all" | "global";

interface ChartDesignState {
  global: ChartDesign;
  byPanel: Record<string, ChartDesign>;
  /** The ids of the chart panels that are currently mounted. */
  openPanels: string[];
  /** The previews, by panel id. While the user edits the design of a chart, the chart shows its preview. */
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

/** Returns the design that a chart must show now: the preview, or the panel's own design merged with the global one. */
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
