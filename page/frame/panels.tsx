import type { ComponentType } from "react";
import type { PanelId } from "./panel-ids";
import type { Role } from "./workspace/dock-room";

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
  /** Below this it can't show all that it must; the dock keeps it, and money buttons are off. Pixels at normal text size. */
  least?: readonly [width: number, height: number];
  /** What it does when the dock changes its size; it keeps its pixels when absent. */
  role?: Role;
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
      least: [360, 220],
      role: "gives",
      symbols: ["XAUUSD", "XAUUSD"],
      timeframe: "H1",
      load: async () => (await import("../chart/ChartPanel")).ChartPanel,
    },
  ],
  ["watchlist", { title: "Watchlist", size: [300, 380], least: [200, 120] }],
  [
    "trade",
    {
      title: "Trade-Panel",
      size: [320, 460],
      least: [260, 330],
      role: "last",
      load: async () => (await import("../trading/TradePanel")).TradePanel,
    },
  ],
  [
    "positions",
    {
      title: "Positionen",
      size: [640, 240],
      least: [350, 120],
      load: async () => (await import("../positions/open/PositionsPanel")).PositionsPanel,
    },
  ],
  ["history", { title: "Verlauf", size: [640, 240], least: [320, 120] }],
  ["account", { title: "Account", size: [320, 280] }],
  ["ai", { title: "KI-Prognose", size: [340, 340], symbols: ["XAUUSD", "XAUUSD"] }],
  ["pending", { title: "Pending", size: [520, 220], least: [320, 120] }],
  ["calendar", { title: "Kalender", size: [520, 320] }],
  ["news", { title: "News", size: [520, 320] }],
  ["coach", { title: "KI-Coach", size: [400, 380] }],
  ["whale", { title: "Wal-Alarm", size: [420, 320] }],
  ["marketWeather", { title: "Markt-Wetter", size: [420, 320] }],
  ["marktkompass", { title: "Marktkompass", size: [420, 320] }],
  ["profil", { title: "Profil", size: [420, 320] }],
  ["tagebuch", { title: "Tagebuch", size: [420, 320] }],
  [
    "protokoll",
    {
      title: "Protokoll",
      size: [420, 320],
      load: async () => (await import("../positions/protocol/ProtokollPanel")).ProtokollPanel,
    },
  ],
  ["footprint", { title: "Footprint Chart", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"], timeframe: "H1" }],
  ["volumeProfile", { title: "Volume Profile", size: [420, 320], symbols: ["XAUUSD", "XAUUSD"] }],
  ["dom", { title: "DOM / Orderbook", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"] }],
  ["liquidityHeatmap", { title: "Orderbuch-Heatmap", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"] }],
  ["liquidationHeatmap", { title: "Liquidationen", size: [420, 320], symbols: ["XAUUSD", "BTCUSD"] }],
]);
