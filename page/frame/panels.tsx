import type { ComponentType } from "react";
import type { PanelId } from "./panel-ids";

/** What the workspace hands to a panel's content; each takes what it needs. */
export interface PanelProps {
  /** The instance id, unique in the workspace: the panel keeps its own state under it. */
  panelId: string;
  symbol?: string;
  timeframe?: string;
  modus?: string;
  tage?: number;
  /** Only in a dock: retitles the panel's tab. */
  setTitle?: (title: string) => void;
}

export interface PanelRow {
  title: string;
  /** The size of its floating window. */
  size: readonly [width: number, height: number];
  /** The symbols it starts with when its parameters name none: in a floating window and in the dock. */
  symbols?: readonly [float: string, dock: string];
  timeframe?: string;
  /** The code of a panel is loaded when it is first shown. A row without it shows an empty state. */
  load?: () => Promise<ComponentType<PanelProps>>;
}

/** One row per kind of panel: a new panel adds its files and its `load`. */
export const PANELS: ReadonlyMap<PanelId, PanelRow> = new Map<PanelId, PanelRow>([
  [
    "chart",
    {
      title: "Chart",
      size: [720, 460],
      symbols: ["XAUUSD", "XAUUSD"],
      timeframe: "H1",
      load: async () => (await import("../chart/ChartPanel")).ChartPanel,
    },
  ],
  ["watchlist", { title: "Watchlist", size: [300, 380] }],
  [
    "trade",
    { title: "Trade-Panel", size: [320, 460], load: async () => (await import("../trading/TradePanel")).TradePanel },
  ],
  [
    "positions",
    {
      title: "Positionen",
      size: [640, 240],
      load: async () => (await import("../positions/open/PositionsPanel")).PositionsPanel,
    },
  ],
  ["history", { title: "Verlauf", size: [640, 240] }],
  ["account", { title: "Account", size: [320, 280] }],
  ["ai", { title: "KI-Prognose", size: [340, 340], symbols: ["XAUUSD", "XAUUSD"] }],
  ["pending", { title: "Pending", size: [520, 220] }],
  ["calendar", { title: "Kalender", size: [520, 320] }],
  ["news", { title: "News", size: [520, 320] }],
  ["coach", { title: "KI-Coach", size: [400, 380] }],
  ["whale", { title: "Wal-Alarm", size: [420, 320] }],
  ["marketWeather", { title: "Markt-Wetter", size: [420, 320] }],
  ["marktkompass", { title: "Marktkompass", size: [420, 320] }],
  ["profil", { title: "Profil", size: [420, 320] }],
  ["tagebuch", { title: "Tagebuch", size: [420, 320] }],
  ["protokoll", { title: "Protokoll", size: [420, 320] }],
  ["footprint", { title: "Footprint Chart", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"], timeframe: "H1" }],
  ["volumeProfile", { title: "Volume Profile", size: [420, 320], symbols: ["XAUUSD", "XAUUSD"] }],
  ["dom", { title: "DOM / Orderbook", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"] }],
  ["liquidityHeatmap", { title: "Orderbuch-Heatmap", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"] }],
  ["liquidationHeatmap", { title: "Liquidationen", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"] }],
]);
