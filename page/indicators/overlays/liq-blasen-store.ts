import { createPanelStore } from "../../state/storage/panel-entries";

/** The settings of the bubbles that show liquidations on a chart. */
export interface LiqBlasenSettings {
  enabled: boolean;
  /** Bubbles with a smaller amount are left out. */
  minUsd: number;
}

export const LIQ_BLASEN_DEFAULTS: Readonly<LiqBlasenSettings> = { enabled: false, minUsd: 0 };
export const LIQ_BLASEN_MIN_USD_OPTIONS = [0, 10_000, 50_000, 100_000, 500_000, 1_000_000] as const;

export const LiqBlasenStore = createPanelStore(
  "brantel-liq-blasen-v1",
  LIQ_BLASEN_DEFAULTS,
  ({ enabled, minUsd }) => ({ enabled: Boolean(enabled), minUsd: repairMinUsd(minUsd) }),
  (change) => ({
    setMinUsd: (panelId: string, value: unknown) => change(panelId, () => ({ minUsd: repairMinUsd(value) })),
  }),
);

export const useLiqBlasenSettings = (panelId: string): Readonly<LiqBlasenSettings> =>
  LiqBlasenStore((state) => state.byPanel[panelId] ?? LIQ_BLASEN_DEFAULTS);

function repairMinUsd(value: unknown): number {
  return Number.isFinite(value) && (value as number) >= 0 ? (value as number) : 0;
}
