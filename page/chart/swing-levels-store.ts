import { shallow } from "zustand/shallow";
import { createStore } from "../state/storage/create-store";

/** The last swing high and low of a symbol. The chart finds them; the order panel suggests stops by them. */
export interface SwingLevels {
  swingHigh: number | null;
  swingLow: number | null;
  /** The last close they were found at. */
  refPrice: number | null;
  source: "swing";
}

interface SwingLevelsState {
  /** By symbol, as the panels show it. */
  levels: Readonly<Record<string, SwingLevels>>;
  setLevels(symbol: string, levels: SwingLevels): void;
}

export const SWING_LEVELS_DEFAULT: SwingLevels = Object.freeze({
  swingHigh: null,
  swingLow: null,
  refPrice: null,
  source: "swing",
});

export const SwingLevelsStore = createStore<SwingLevelsState>((set) => ({
  levels: {},
  // Written every few seconds by every chart: equal levels must wake nobody.
  setLevels: (symbol, levels) =>
    set((state) => {
      const last = Object.hasOwn(state.levels, symbol) ? state.levels[symbol] : undefined;
      return last && shallow(last, levels) ? state : { levels: { ...state.levels, [symbol]: levels } };
    }),
}));

export const swingLevelsOf = ({ levels }: Pick<SwingLevelsState, "levels">, symbol: string): SwingLevels =>
  (Object.hasOwn(levels, symbol) && levels[symbol]) || SWING_LEVELS_DEFAULT;
