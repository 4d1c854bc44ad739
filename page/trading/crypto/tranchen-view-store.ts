import { isPositive } from "../../state/numbers";
import { createPersistedStore } from "../../state/storage/create-store";
import { worldTime } from "../../state/when";
import { type TrancheState, updateTranchen } from "./tranchen";

/** How the chart shows a position's entries (the fills that opened or enlarged the position). */
export interface TranchenView {
  /** Shows a line at the price of each entry. */
  linien: boolean;
  /** Shows an arrow at the candle of each entry. */
  marken: boolean;
  /** Shows the size of each entry on the chart. */
  groesse: boolean;
  liste: boolean;
}

export const TRANCHEN_VIEW_DEFAULTS: Readonly<TranchenView> = {
  linien: true,
  marken: true,
  groesse: true,
  liste: false,
};

interface TranchenStoreState {
  aktiv: boolean;
  ansicht: TranchenView;
  /** When and by how much each position has grown, by position key. */
  staende: Record<string, TrancheState>;
  setzeAktiv(value: unknown): void;
  setzeAnsicht(patch: Partial<TranchenView>): void;
  melde(positionKey: string, size: number, price: number): void;
  zuruecksetzen(positionKey: string, size: number): void;
}

export const TranchenStore = createPersistedStore<TranchenStoreState>({ key: "kestrova-tranchen-v1" }, (set) => ({
  aktiv: false,
  ansicht: { ...TRANCHEN_VIEW_DEFAULTS },
  staende: {},
  setzeAktiv: (value) => set({ aktiv: value === true }),
  setzeAnsicht: (patch) => set(({ ansicht }) => ({ ansicht: { ...TRANCHEN_VIEW_DEFAULTS, ...ansicht, ...patch } })),
  melde: (key, size, price) =>
    set((state) => {
      if (!state.aktiv || !key) return state;
      const former = state.staende[key] ?? { tranchen: [], letzteMenge: 0 };
      const next = updateTranchen(former, size, price, worldTime(), newTrancheId);
      return next === former ? state : { staende: { ...state.staende, [key]: next } };
    }),
  zuruecksetzen: (key, size) =>
    set(({ staende }) => ({
      staende: { ...staende, [key]: { tranchen: [], letzteMenge: isPositive(size) ? size : 0 } },
    })),
}));

let trancheCount = 0;

function newTrancheId(): string {
  return `${worldTime().toString(36)}-${(trancheCount++).toString(36)}`;
}
