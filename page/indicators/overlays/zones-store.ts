import { positiveOrNull } from "../../state/numbers";
import { createPanelStore } from "../../state/storage/panel-entries";

/** The settings of the liquidity zones: prices at which large orders wait or many positions were liquidated. */
export interface ZonesSettings {
  enabled: boolean;
  source: "book" | "liq" | "both";
  /** The smallest size of a zone in USD. Null: chosen automatically from the sizes of the current zones. */
  minNotionalUsd: number | null;
  style: "areas" | "lines";
  maxZones: number;
  buch: "spot" | "futures" | "beide";
  genaueLinie: boolean;
  /**
   * How many of the largest walls (prices with large waiting orders) are highlighted on each side of the current price.
   * 0: all zones look the same.
   */
  staerkste: number;
  standfest: boolean;
}

export const ZONES_DEFAULTS: Readonly<ZonesSettings> = {
  enabled: false,
  source: "book",
  minNotionalUsd: null,
  style: "areas",
  maxZones: 8,
  buch: "beide",
  genaueLinie: true,
  staerkste: 2,
  standfest: true,
};

/** Each function replaces an invalid value by a valid one, whether the value was stored or chosen. */
const REPAIR = {
  source: oneOf(["liq", "both"], "book"),
  minNotionalUsd: positiveOrNull,
  style: oneOf(["lines"], "areas"),
  maxZones: wholeWithin(1, 20, ZONES_DEFAULTS.maxZones),
  buch: oneOf(["spot", "futures"], "beide"),
  staerkste: wholeWithin(0, 5, ZONES_DEFAULTS.staerkste),
} as const;

export const ZonesStore = createPanelStore<ZonesSettings, ZonesActions>(
  "brantel-zones-v1",
  ZONES_DEFAULTS,
  (stored) => ({
    enabled: Boolean(stored.enabled),
    source: REPAIR.source(stored.source),
    minNotionalUsd: REPAIR.minNotionalUsd(stored.minNotionalUsd),
    style: REPAIR.style(stored.style),
    maxZones: REPAIR.maxZones(stored.maxZones),
    buch: REPAIR.buch(stored.buch),
    genaueLinie: stored.genaueLinie !== false,
    staerkste: REPAIR.staerkste(stored.staerkste),
    standfest: stored.standfest !== false,
  }),
  (change) => ({
    setEnabled: (panelId, enabled) => change(panelId, () => ({ enabled })),
    setSource: (panelId, value) => change(panelId, () => ({ source: REPAIR.source(value) })),
    setMinNotionalUsd: (panelId, value) => change(panelId, () => ({ minNotionalUsd: REPAIR.minNotionalUsd(value) })),
    setStyle: (panelId, value) => change(panelId, () => ({ style: REPAIR.style(value) })),
    setMaxZones: (panelId, value) => change(panelId, () => ({ maxZones: REPAIR.maxZones(value) })),
    setBuch: (panelId, value) => change(panelId, () => ({ buch: REPAIR.buch(value) })),
    setGenaueLinie: (panelId, value) => change(panelId, () => ({ genaueLinie: value === true })),
    setStaerkste: (panelId, value) => change(panelId, () => ({ staerkste: REPAIR.staerkste(value) })),
    setStandfest: (panelId, value) => change(panelId, () => ({ standfest: value === true })),
  }),
);

type Setter = (panelId: string, value: unknown) => void;

interface ZonesActions {
  setEnabled(panelId: string, enabled: boolean): void;
  setSource: Setter;
  setMinNotionalUsd: Setter;
  setStyle: Setter;
  setMaxZones: Setter;
  setBuch: Setter;
  setGenaueLinie: Setter;
  setStaerkste: Setter;
  setStandfest: Setter;
}

export const useZonesSettings = (panelId: string): Readonly<ZonesSettings> =>
  ZonesStore((state) => state.byPanel[panelId] ?? ZONES_DEFAULTS);

function oneOf<const V extends string, const F extends string>(values: readonly V[], fallback: F) {
  return (value: unknown): V | F => values.find((known) => known === value) ?? fallback;
}

function wholeWithin(min: number, max: number, fallback: number) {
  return (value: unknown) =>
    Number.isFinite(value) ? Math.min(max, Math.max(min, Math.round(value as number))) : fallback;
}
