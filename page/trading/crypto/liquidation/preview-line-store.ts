import { shallow } from "zustand/shallow";
import { createStore } from "../../../state/storage/create-store";

/** Where the position that is being planned would be liquidated. */
export interface ChartPreviewLine {
  price: number;
  label: string;
  title: string;
  confidence: "good" | "rough";
}

interface ChartPreviewLines {
  /** By the exchange's pair. */
  lines: Readonly<Record<string, ChartPreviewLine>>;
  /** Null takes the pair's line away. */
  set(pair: string, line: ChartPreviewLine | null): void;
}

/** From the order panel to the charts of the same pair. */
export const ChartPreviewLineStore = createStore<ChartPreviewLines>((set) => ({
  lines: {},
  set: (pair, line) =>
    set((state) => {
      const { [pair]: former = null, ...others } = state.lines;
      if (!pair || shallow(former, line)) return state;
      return { lines: line ? { ...others, [pair]: line } : others };
    }),
}));
