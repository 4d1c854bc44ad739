import { isRecord } from "../../src/page-api/is-record";
import { clampFutureBars, FUTURE_BARS_DEFAULT } from "../state/prices/timeframes";
import { createPersistedStore, repairEntries } from "../state/storage/create-store";

/** All types of chart, in the order in which the menus show them. */
export const CHART_KINDS = ["candles", "line", "area", "heikin-ashi"] as const;
export type ChartKind = (typeof CHART_KINDS)[number];

const HA_OVERLAY_MODES = ["none", "realLine", "realCandles"] as const;
export type HaOverlayMode = (typeof HA_OVERLAY_MODES)[number];

/** Whether and how a Heikin-Ashi chart also shows the real prices. */
export interface HaOverlay {
  mode: HaOverlayMode;
  opacity: number;
}

export const HA_OVERLAY_DEFAULT: Readonly<HaOverlay> = { mode: "none", opacity: 0.35 };

/** All records have panel ids as keys. A panel without an entry uses the defaults. */
interface ChartPrefsState {
  byPanel: Record<string, ChartKind>;
  haOverlay: Record<string, HaOverlay>;
  /** The number of empty bars after the last bar, for drawings that reach into the future. */
  futureBars: Record<string, number>;
  setKind(panelId: string, kind: ChartKind): void;
  setHaOverlayMode(panelId: string, mode: HaOverlayMode): void;
  setHaOverlayOpacity(panelId: string, opacity: number): void;
  setFutureBars(panelId: string, bars: unknown): void;
}

export const ChartPrefsStore = createPersistedStore<ChartPrefsState>(
  {
    key: "brantel-chart-prefs-v1",
    version: 2,
    merge: (stored, initial) => ({
      ...initial,
      byPanel: repairEntries(stored, "byPanel", (kind) => CHART_KINDS.find((known) => known === kind)),
      haOverlay: repairEntries(stored, "haOverlay", repairOverlay),
      futureBars: repairEntries(stored, "futureBars", (bars) =>
        typeof bars === "number" && clampFutureBars(bars) === bars ? bars : undefined,
      ),
    }),
  },
  (set) => {
    const changeOverlay = (panelId: string, patch: Partial<HaOverlay>) =>
      set(({ haOverlay }) => ({
        haOverlay: { ...haOverlay, [panelId]: { ...(haOverlay[panelId] ?? HA_OVERLAY_DEFAULT), ...patch } },
      }));
    return {
      byPanel: {},
      haOverlay: {},
      futureBars: {},
      setKind: (panelId, kind) => set(({ byPanel }) => ({ byPanel: { ...byPanel, [panelId]: kind } })),
      setHaOverlayMode: (panelId, mode) => changeOverlay(panelId, { mode }),
      setHaOverlayOpacity: (panelId, opacity) => changeOverlay(panelId, { opacity: Math.min(1, Math.max(0, opacity)) }),
      setFutureBars: (panelId, bars) =>
        set(({ futureBars }) => ({ futureBars: { ...futureBars, [panelId]: clampFutureBars(bars) } })),
    };
  },
);

export const useChartKind = (panelId: string): ChartKind =>
  ChartPrefsStore((state) => state.byPanel[panelId] ?? "candles");

export const useHaOverlay = (panelId: string): Readonly<HaOverlay> =>
  ChartPrefsStore((state) => state.haOverlay[panelId] ?? HA_OVERLAY_DEFAULT);

export const useFutureBars = (panelId: string): number =>
  ChartPrefsStore((state) => state.futureBars[panelId] ?? FUTURE_BARS_DEFAULT);

function repairOverlay(stored: unknown): HaOverlay | undefined {
  const { mode, opacity } = isRecord(stored) ? stored : {};
  const known = HA_OVERLAY_MODES.find((name) => name === mode);
  const isShare = typeof opacity === "number" && opacity >= 0 && opacity <= 1;
  return known && { mode: known, opacity: isShare ? opacity : HA_OVERLAY_DEFAULT.opacity };
}
