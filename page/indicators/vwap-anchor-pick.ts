import { createStore } from "../state/storage/create-store";
import { ChartToolsStore } from "../state/workspace/chart-tools-store";

interface Target {
  panelId: string;
  instanceId: string;
}

interface AnchorPick {
  /** The VWAP whose first candle the user must now click in the chart, or null if no pick is in progress. */
  aktiv: Target | null;
  /** Starts a pick. A pick that is already in progress is cancelled. */
  starten(target: Target): void;
  beenden(): void;
}

/** Tells the chart that the user is choosing a VWAP's first candle. The settings dialog closes for this click. */
export const VwapAnchorPickStore = createStore<AnchorPick>((set) => ({
  aktiv: null,
  starten: (aktiv) => {
    // Switch off the drawing tool. Otherwise, the user's click on the anchor candle would also begin a drawing.
    ChartToolsStore.getState().setDrawingTool("none");
    set({ aktiv });
  },
  beenden: () => set({ aktiv: null }),
}));
