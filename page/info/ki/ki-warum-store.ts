import { createStore } from "../../state/storage/create-store";

interface KiWarumState {
  /** The AI position whose reasons are on the screen. */
  offenId: string | null;
  oeffne(id: string): void;
  schliesse(): void;
}

export const KiWarumStore = createStore<KiWarumState>((set) => ({
  offenId: null,
  oeffne: (offenId) => set({ offenId }),
  schliesse: () => set({ offenId: null }),
}));
