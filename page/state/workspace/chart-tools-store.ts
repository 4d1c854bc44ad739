import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, layOver } from "../storage/create-store";

/** Indicators that the toolbar switches on or off with one click, in all charts. */
export const QUICK_INDICATORS = [
  { id: "ema-20", label: "EMA 20", color: "#f4ba34" },
  { id: "ema-50", label: "EMA 50", color: "#3b82f6" },
  { id: "ema-200", label: "EMA 200", color: "#ef4444" },
  { id: "volume", label: "Volumen", color: "#5c20e9" },
] as const;

export const DRAWING_TOOLS = [
  { id: "horizontal", label: "Horizontale Linie" },
  { id: "vertical", label: "Vertikale Linie" },
  { id: "trendline", label: "Trendlinie" },
  { id: "ray", label: "Strahl" },
  { id: "arrow", label: "Pfeil" },
  { id: "fib", label: "Fibonacci" },
  { id: "rectangle", label: "Rechteck" },
] as const;

export type DrawingTool = (typeof DRAWING_TOOLS)[number]["id"];

export const RIGHT_MARGIN_MIN_BARS = 0;
export const RIGHT_MARGIN_MAX_BARS = 120;
const RIGHT_MARGIN_DEFAULT_BARS = 12;

/** The state of the chart toolbar. All charts share it. */
interface ChartToolsState {
  indicators: string[];
  drawingTool: DrawingTool | "none";
  /** The number of empty bars to the right of the newest candle. */
  randRechts: number;
  /** True if the drawing tool stays active after the user has drawn a line or shape. */
  zeichenModusBehalten: boolean;
  /** Choosing the active tool again switches it off. */
  setDrawingTool(tool: DrawingTool | "none"): void;
  zeichnenFertig(): void;
  setZeichenModusBehalten(keep: unknown): void;
  toggleIndicator(id: string): void;
  setRandRechts(bars: unknown): void;
}

export const ChartToolsStore = createPersistedStore<ChartToolsState>(
  {
    key: "brantel-chart-tools-v1",
    merge: (stored, initial) => {
      const state = layOver(stored, initial);
      return {
        ...state,
        indicators: state.indicators.filter((id) => typeof id === "string"),
        randRechts: clampRightMargin(isRecord(stored) ? stored.randRechts : undefined),
      };
    },
  },
  (set) => ({
    indicators: [],
    drawingTool: "none",
    randRechts: RIGHT_MARGIN_DEFAULT_BARS,
    zeichenModusBehalten: false,
    setDrawingTool: (tool) => set((state) => ({ drawingTool: state.drawingTool === tool ? "none" : tool })),
    zeichnenFertig: () => set((state) => (state.zeichenModusBehalten ? state : { drawingTool: "none" })),
    setZeichenModusBehalten: (keep) => set({ zeichenModusBehalten: keep === true }),
    toggleIndicator: (id) =>
      set(({ indicators }) => ({
        indicators: indicators.includes(id) ? indicators.filter((other) => other !== id) : [...indicators, id],
      })),
    setRandRechts: (bars) =>
      set((state) => {
        const randRechts = clampRightMargin(bars);
        return randRechts === state.randRechts ? state : { randRechts };
      }),
  }),
);

export function clampRightMargin(value: unknown): number {
  const bars = typeof value === "string" && value.trim() ? Number(value) : value;
  if (typeof bars !== "number" || !Number.isFinite(bars)) return RIGHT_MARGIN_DEFAULT_BARS;
  return Math.min(RIGHT_MARGIN_MAX_BARS, Math.max(RIGHT_MARGIN_MIN_BARS, Math.round(bars)));
}
