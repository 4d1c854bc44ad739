import { createPanelStore } from "../../state/storage/panel-entries";

export const POSITIONEN_LEVERAGES = [25, 50, 100] as const;
export const POSITIONEN_MIN_USD_OPTIONS = [1_000_000, 5_000_000, 10_000_000] as const;

/** A number is a minimum size in USD. The other two are size classes. */
export type PositionenFilter = "institutionell" | "gross" | number;
export type PositionenArt = "echt" | "geschaetzt";

/** The settings of the overlay that shows large positions of other traders at their liquidation prices. */
export interface PositionenSettings {
  enabled: boolean;
  filter: PositionenFilter;
  /** The chosen leverages for estimated positions, in ascending order. At least one is always chosen. */
  hebel: number[];
  /** Whether to show real and estimated positions. At least one of the two is always true. */
  echt: boolean;
  geschaetzt: boolean;
}

export const POSITIONEN_DEFAULTS: Readonly<PositionenSettings> = {
  enabled: false,
  filter: "gross",
  hebel: [50, 100],
  echt: true,
  geschaetzt: true,
};

export const PositionenStore = createPanelStore(
  "brantel-positionen-v1",
  POSITIONEN_DEFAULTS,
  ({ enabled, filter, hebel, echt, geschaetzt }) => ({
    enabled: Boolean(enabled),
    filter: repairFilter(filter),
    hebel: knownLeverages(hebel) ?? POSITIONEN_DEFAULTS.hebel,
    echt: echt !== false || geschaetzt === false,
    geschaetzt: geschaetzt !== false,
  }),
  (change) => ({
    setFilter: (panelId: string, value: unknown) => change(panelId, () => ({ filter: repairFilter(value) })),
    /** Selects or deselects a leverage. The last selected leverage can't be deselected. */
    toggleHebel: (panelId: string, leverage: number) =>
      change(panelId, ({ hebel }) => {
        const chosen = hebel.includes(leverage) ? hebel.filter((other) => other !== leverage) : [...hebel, leverage];
        return { hebel: knownLeverages(chosen) ?? hebel };
      }),
    /** Shows or hides the real or the estimated positions. One of the two kinds always stays visible. */
    setArt: (panelId: string, art: PositionenArt, on: boolean) =>
      change(panelId, (entry) => ({ [art]: on || !entry[art === "echt" ? "geschaetzt" : "echt"] })),
  }),
);

export const usePositionenSettings = (panelId: string): Readonly<PositionenSettings> =>
  PositionenStore((state) => state.byPanel[panelId] ?? POSITIONEN_DEFAULTS);

function repairFilter(value: unknown): PositionenFilter {
  if (value === "institutionell") return value;
  return Number.isFinite(value) && (value as number) >= 0 ? (value as number) : "gross";
}

function knownLeverages(value: unknown): number[] | null {
  const known = Array.isArray(value) ? POSITIONEN_LEVERAGES.filter((leverage) => value.includes(leverage)) : [];
  return known.length > 0 ? known : null;
}
