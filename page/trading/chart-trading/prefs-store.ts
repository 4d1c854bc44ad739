import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore } from "../../state/storage/create-store";

interface ChartTradePrefs {
  /** True if the buttons that open a position with one press are shown on the chart. */
  leiste: boolean;
  /** True if the user must confirm each order from these buttons. */
  fragen: boolean;
}

interface ChartTradePrefsState {
  e: ChartTradePrefs;
  setze(patch: { [Field in keyof ChartTradePrefs]?: unknown }): void;
}

const repaired = ({ leiste, fragen }: { leiste?: unknown; fragen?: unknown }): ChartTradePrefs => ({
  leiste: typeof leiste === "boolean" ? leiste : true,
  fragen: typeof fragen === "boolean" ? fragen : false,
});

export const useChartHandelPrefs = createPersistedStore<ChartTradePrefsState>(
  {
    key: "brantel-chart-handel-v1",
    merge: (stored, initial) => ({
      ...initial,
      e: repaired(isRecord(stored) && isRecord(stored.e) ? stored.e : {}),
    }),
  },
  (set) => ({ e: repaired({}), setze: (patch) => set(({ e }) => ({ e: repaired({ ...e, ...patch }) })) }),
);
