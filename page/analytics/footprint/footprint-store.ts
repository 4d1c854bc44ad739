import { createPanelStore } from "../../state/storage/panel-entries";

/** The footprint settings of one chart panel. */
export interface FootprintSettings {
  enabled: boolean;
  /** The number of price bands per candle. */
  bucketsPerCandle: number;
  showNumbers: boolean;
  /** A side is marked as an imbalance if its volume is at least this many times the volume of the other side. */
  imbalanceRatio: number;
}

export const FOOTPRINT_DEFAULTS: Readonly<FootprintSettings> = {
  enabled: false,
  bucketsPerCandle: 20,
  showNumbers: true,
  imbalanceRatio: 3,
};

export const FootprintStore = createPanelStore(
  "brantel-footprint-v1",
  FOOTPRINT_DEFAULTS,
  ({ enabled, bucketsPerCandle, showNumbers, imbalanceRatio }) => ({
    enabled: Boolean(enabled),
    bucketsPerCandle: clampFootprintBuckets(bucketsPerCandle),
    showNumbers: typeof showNumbers === "boolean" ? showNumbers : FOOTPRINT_DEFAULTS.showNumbers,
    imbalanceRatio: clampImbalanceRatio(imbalanceRatio),
  }),
  (change) => ({
    setEnabled: (panelId: string, enabled: boolean) => change(panelId, () => ({ enabled })),
    setBucketsPerCandle: (panelId: string, count: unknown) =>
      change(panelId, () => ({ bucketsPerCandle: clampFootprintBuckets(count) })),
    setShowNumbers: (panelId: string, showNumbers: unknown) =>
      change(panelId, () => ({ showNumbers: Boolean(showNumbers) })),
    setImbalanceRatio: (panelId: string, ratio: unknown) =>
      change(panelId, () => ({ imbalanceRatio: clampImbalanceRatio(ratio) })),
  }),
);

export const useFootprintSettings = (panelId: string): Readonly<FootprintSettings> =>
  FootprintStore((state) => state.byPanel[panelId] ?? FOOTPRINT_DEFAULTS);

// The store above calls these functions while this module is still loading. So declare them with `function`: arrow
// functions in constants wouldn't exist yet.
function clampFootprintBuckets(count: unknown): number {
  return Math.round(clamped(count, 4, 60) ?? FOOTPRINT_DEFAULTS.bucketsPerCandle);
}

function clampImbalanceRatio(ratio: unknown): number {
  return clamped(ratio, 1.5, 10) ?? FOOTPRINT_DEFAULTS.imbalanceRatio;
}

function clamped(value: unknown, min: number, max: number): number | null {
  return typeof value === "number" && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : null;
}
