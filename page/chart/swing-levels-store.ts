import { shallow } from "zustand/shallow";
import { createStore } from "../state/storage/create-store";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { useChartFor } from "./open-charts";

/**
 * The newest swing high and low of a symbol. A chart calculates them, and the order ticket suggests stops from them.
 */
export interface SwingLevels {
  swingHigh: number | null;
  swingLow: number | null;
  /** The last close price at the time of the calculation. */
  refPrice: number | null;
  source: "swing";
}

interface SwingLevelsState {
  /** The levels that each chart has calculated, by the chart's panel id. */
  levels: ReadonlyMap<string, SwingLevels>;
  /** Pass null when the chart closes or changes its symbol. */
  setLevels(panelId: string, levels: SwingLevels | null): void;
}

export const SWING_LEVELS_DEFAULT: SwingLevels = Object.freeze({
  swingHigh: null,
  swingLow: null,
  refPrice: null,
  source: "swing",
});

export const SwingLevelsStore = createStore<SwingLevelsState>((set) => ({
  levels: new Map(),
  // Every chart calls this every few seconds, so don't notify subscribers if the levels are the same.
  setLevels: (panelId, levels) =>
    set((state) => {
      if (shallow(state.levels.get(panelId) ?? null, levels)) return state;
      const others = [...state.levels].filter(([id]) => id !== panelId);
      return { levels: new Map(levels ? [...others, [panelId, levels]] : others) };
    }),
}));

/**
 * Returns the levels from which a ticket suggests stops. They always come from one chart, even if several charts show
 * the symbol.
 */
export function useSwingsFor({ panelId, symbol }: { panelId: string; symbol: string }): SwingLevels {
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const chart = useChartFor(symbol, group);
  return SwingLevelsStore(({ levels }) => (chart && levels.get(chart)) || SWING_LEVELS_DEFAULT);
}
