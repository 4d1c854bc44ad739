import { createStore } from "../state/storage/create-store";

interface Target {
  panelId: string;
  instanceId: string;
}

interface AnchorPick {
  /** The VWAP whose first candle the user is about to click in its chart. */
  aktiv: Target | null;
  /** Takes the place of a pick that is still under way. */
  starten(target: Target): void;
  beenden(): void;
}

/** Carries the pick from the settings dialog, which closes for it, to the chart. */
export const VwapAnchorPickStore = createStore<AnchorPick>((set) => ({
  aktiv: null,
  starten: (aktiv) => set({ aktiv }),
  beenden: () => set({ aktiv: null }),
}));
