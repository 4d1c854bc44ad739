import { createStore } from "../../../state/storage/create-store";
import { readText, writeText } from "../../../state/storage/local-storage";

const KEY = "wal.chart.anzeige";

/**
 * What the user can choose to see in the charts, in the order of the list. `from` is the amount in USD from which
 * single trades are marked. Null means that no single trades are marked. `text` is the text key of the choice.
 */
const MODES = {
  aus: { from: null, text: "walChart.aus" },
  ballungen: { from: null, text: "walChart.ballungen" },
  "5m": { from: 5_000_000, text: "walChart.ab5m" },
  "2m": { from: 2_000_000, text: "walChart.ab2m" },
  "1m": { from: 1_000_000, text: "walChart.ab1m" },
  "500k": { from: 500_000, text: "walChart.ab500k" },
  alle: { from: 0, text: "walChart.alle" },
} as const;

export type WhaleChartMode = keyof typeof MODES;
export const WHALE_CHART_MODES = Object.entries(MODES) as [WhaleChartMode, { from: number | null; text: string }][];
export const leastUsdOf = (mode: WhaleChartMode): number | null => MODES[mode].from;

const normalised = (text: string | null): WhaleChartMode =>
  text !== null && Object.hasOwn(MODES, text) ? (text as WhaleChartMode) : "1m";

/** Which trades of large traders are marked. The user's choice applies to all charts. */
export const WhaleChartStore = createStore<{ mode: WhaleChartMode }>(() => ({ mode: normalised(readText(KEY)) }));
WhaleChartStore.subscribe(({ mode }) => void writeText(KEY, mode));
