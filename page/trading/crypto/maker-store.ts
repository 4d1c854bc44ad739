import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore } from "../../state/storage/create-store";

/**
 * Settings for maker runs. A maker run places a limit order a few price steps from the market, and moves the order
 * along with the price until it is filled.
 */
export interface MakerEntrySettings {
  /** True if positions are opened by a maker run (a limit order that follows the price) instead of a market order. */
  aktiv: boolean;
  /** True if positions are closed by a maker run, completely or in part. */
  aktivSchliessen: boolean;
  /** How long a maker run may take to open a position, in seconds. 0 turns this limit off. */
  geduldSek: number;
  geduldSekSchliessen: number;
  /** A maker run ends when the price has got worse by this many percent since the run's start. Null means no limit. */
  maxAbstandProzent: number | null;
  nachAblauf: "liegenlassen" | "abbrechen";
  abstandTicks: number;
  /** The shortest time between two moves of the order, in ms. */
  minAbstandMs: number;
}

export const MAKER_ENTRY_LIMITS = {
  geduldSekMax: 3_600,
  maxAbstandProzentMax: 50,
  abstandTicksMax: 100,
  minAbstandMsMin: 500,
  minAbstandMsMax: 30_000,
} as const;

export const MAKER_ENTRY_DEFAULTS: Readonly<MakerEntrySettings> = {
  aktiv: false,
  aktivSchliessen: false,
  geduldSek: 60,
  geduldSekSchliessen: 60,
  maxAbstandProzent: null,
  nachAblauf: "liegenlassen",
  abstandTicks: 1,
  minAbstandMs: 1_500,
};

interface MakerEntryState {
  e: MakerEntrySettings;
  setze(patch: { [Field in keyof MakerEntrySettings]?: unknown }): void;
  zurueck(): void;
}

export const MakerEntryStore = createPersistedStore<MakerEntryState>(
  {
    key: "kestrova-maker-einstieg-v1",
    merge: (stored, initial) => ({
      ...initial,
      e: normalizeMakerEntrySettings(isRecord(stored) ? stored.e : undefined),
    }),
  },
  (set) => ({
    e: { ...MAKER_ENTRY_DEFAULTS },
    setze: (patch) => set(({ e }) => ({ e: normalizeMakerEntrySettings({ ...e, ...patch }) })),
    zurueck: () => set({ e: { ...MAKER_ENTRY_DEFAULTS } }),
  }),
);

export function normalizeMakerEntrySettings(value: unknown): MakerEntrySettings {
  const record = isRecord(value) ? value : {};
  const { geduldSekMax, maxAbstandProzentMax, abstandTicksMax, minAbstandMsMin, minAbstandMsMax } = MAKER_ENTRY_LIMITS;
  const geduldSek = wholeWithin(record.geduldSek, 0, geduldSekMax, MAKER_ENTRY_DEFAULTS.geduldSek);
  const distance = numberOf(record.maxAbstandProzent);
  return {
    aktiv: record.aktiv === true,
    aktivSchliessen: record.aktivSchliessen === true,
    geduldSek,
    geduldSekSchliessen: wholeWithin(record.geduldSekSchliessen, 0, geduldSekMax, geduldSek),
    maxAbstandProzent: distance > 0 ? Math.min(maxAbstandProzentMax, distance) : null,
    nachAblauf: record.nachAblauf === "abbrechen" ? "abbrechen" : "liegenlassen",
    abstandTicks: wholeWithin(record.abstandTicks, 1, abstandTicksMax, MAKER_ENTRY_DEFAULTS.abstandTicks),
    minAbstandMs: wholeWithin(record.minAbstandMs, minAbstandMsMin, minAbstandMsMax, MAKER_ENTRY_DEFAULTS.minAbstandMs),
  };
}

function wholeWithin(value: unknown, min: number, max: number, fallback: number): number {
  const number = numberOf(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.round(number))) : fallback;
}

function numberOf(value: unknown): number {
  const number = value === null || ["number", "string"].includes(typeof value) ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : Number.NaN;
}
