import { createStore } from "../../state/storage/create-store";

interface KiWarumState {
  /** The id of the AI position whose reasons are shown. Null while the dialog is closed. */
  offenId: string | null;
  oeffne(id: string): void;
  schliesse(): void;
}

export const KiWarumStore = createStore<KiWarumState>((set) => ({
  offenId: null,
  oeffne: (offenId) => set({ offenId }),
  schliesse: () => set({ offenId: null }),
}));
