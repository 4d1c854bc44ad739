import { shallow } from "zustand/shallow";
import { createStore } from "../state/storage/create-store";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { useChartFor } from "./open-charts";

/** The last swing high and low of a symbol. The chart finds them; the order panel suggests stops by them. */
export interface SwingLevels {
  swingHigh: number | null;
  swingLow: number | null;
  /** The last close they were found at. */
  refPrice: number | null;
  source: "swing";
}

interface SwingLevelsState {
  /** By the chart's panel. */
  levels: ReadonlyMap<string, SwingLevels>;
  /** Null once the chart shows another symbol, or none. */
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
  // Written every few seconds by every chart: equal levels must wake nobody.
  setLevels: (panelId, levels) =>
    set((state) => {
      if (shallow(state.levels.get(panelId) ?? null, levels)) return state;
      const others = [...state.levels].filter(([id]) => id !== panelId);
      return { levels: new Map(levels ? [...others, [panelId, levels]] : others) };
    }),
}));

/** Those that a ticket suggests its stops by: of one chart, whatever others of the symbol show. */
export function useSwingsFor({ panelId, symbol }: { panelId: string; symbol: string }): SwingLevels {
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const chart = useChartFor(symbol, group);
  return SwingLevelsStore(({ levels }) => (chart && levels.get(chart)) || SWING_LEVELS_DEFAULT);
}
