import type { ComponentType } from "react";
import type { PanelProps, Role } from "./panel-props";

export interface PanelRow {
  title: string;
  /** The menu command that opens the panel or brings it to the front. No command closes a panel. */
  menu?: string;
  /** The initial size of the panel's floating window. */
  size: readonly [width: number, height: number];
  /**
   * The smallest size at which the panel can show everything important, in pixels at normal text size. The dock keeps
   * this size if there is enough space. In a smaller panel, the buttons that send orders are disabled.
   */
  least?: readonly [width: number, height: number];
  /**
   * The preferred height, in pixels at normal text size. Until the panel has this height, it gets free space before its
   * neighbours do.
   */
  comfort?: number;
  /** What happens to the panel's size when the dock is resized. Default: the panel keeps its size. */
  role?: Role;
  /**
   * The kind of panel whose tab group this panel joins. "market" isn't a kind of panel: all panels with this value form
   * one tab group.
   */
  beside?: string;
  /** If set, the panel is placed above or below the panel in `beside`, instead of in the same tab group. */
  side?: "above" | "below";
  /** The initial symbols in a floating window and in the dock, if the panel's parameters name no symbol. */
  symbols?: readonly [float: string, dock: string];
  timeframe?: string;
  /** Loads the code of the panel. Called when the panel is first shown. */
  load: () => Promise<ComponentType<PanelProps>>;
}

/** All kinds of panels. For a new panel, add its files and one row here. */
const ROWS = {
  chart: {
    title: "Chart",
    size: [720, 460],
    least: [360, 220],
    beside: "chart-main",
    role: "gives",
    symbols: ["XAUUSD", "XAUUSD"],
    timeframe: "H1",
    load: async () => (await import("./every-chart")).ChartPanel,
  },
  watchlist: {
    title: "Watchlist",
    menu: "panels.toggleWatchlist",
    size: [300, 380],
    least: [200, 120],
    beside: "trade",
    side: "above",
    load: async () => (await import("../watchlist/WatchlistPanel")).WatchlistPanel,
  },
  trade: {
    title: "Trade-Panel",
    menu: "panels.toggleTradePanel",
    size: [320, 460],
    least: [260, 330],
    comfort: 720,
    role: "last",
    beside: "watchlist",
    side: "below",
    load: async () => (await import("../trading/TradePanel")).TradePanel,
  },
  positions: {
    title: "Positionen",
    menu: "panels.togglePositions",
    size: [640, 240],
    least: [350, 120],
    beside: "positions",
    load: async () => (await import("../positions/open/PositionsPanel")).PositionsPanel,
  },
  history: {
    title: "Verlauf",
    menu: "panels.toggleHistory",
    size: [640, 240],
    least: [320, 120],
    beside: "positions",
    load: async () => (await import("../positions/history/HistoryPanel")).HistoryPanel,
  },
  account: {
    title: "Account",
    menu: "panels.toggleAccount",
    size: [320, 280],
    least: [200, 120],
    beside: "positions",
    load: async () => (await import("../positions/account/AccountPanel")).AccountPanel,
  },
  ai: {
    title: "KI-Prognose",
    menu: "panels.toggleAi",
    size: [340, 340],
    least: [220, 160],
    beside: "trade",
    symbols: ["XAUUSD", "XAUUSD"],
    load: async () => (await import("../info/forecast/AiForecastPanel")).AiForecastPanel,
  },
  pending: {
    title: "Pending",
    menu: "panels.togglePending",
    size: [520, 220],
    least: [320, 120],
    beside: "positions",
    load: async () => (await import("../positions/pending/PendingOrdersPanel")).PendingOrdersPanel,
  },
  calendar: {
    title: "Kalender",
    menu: "panels.toggleCalendar",
    size: [520, 320],
    least: [300, 160],
    beside: "positions",
    load: async () => (await import("../info/calendar/CalendarPanel")).CalendarPanel,
  },
  news: {
    title: "News",
    menu: "panels.toggleNews",
    size: [520, 320],
    least: [300, 160],
    beside: "positions",
    load: async () => (await import("../info/news/NewsFeedPanel")).NewsFeedPanel,
  },
  coach: {
    title: "KI-Coach",
    menu: "panels.toggleCoach",
    size: [400, 380],
    least: [260, 240],
    beside: "trade",
    load: async () => (await import("../info/coach/CoachPanel")).CoachPanel,
  },
  whale: {
    title: "Wal-Alarm",
    menu: "panels.toggleWhale",
    size: [420, 320],
    least: [300, 200],
    beside: "market",
    load: async () => (await import("../info/whale/alarm/WhaleAlarmPanel")).WhaleAlarmPanel,
  },
  marketWeather: {
    title: "Markt-Wetter",
    menu: "panels.toggleMarketWeather",
    size: [420, 320],
    least: [260, 160],
    beside: "market",
    load: async () => (await import("../analytics/weather/MarketWeatherPanel")).MarketWeatherPanel,
  },
  marktkompass: {
    title: "Marktkompass",
    menu: "panels.toggleMarktkompass",
    size: [420, 320],
    least: [260, 160],
    beside: "market",
    load: async () => (await import("../analytics/compass/MarktkompassPanel")).MarktkompassPanel,
  },
  profil: {
    title: "Profil",
    menu: "panels.toggleProfil",
    size: [420, 320],
    least: [300, 220],
    beside: "market",
    load: async () => (await import("../analytics/profiles/sessions/ProfilPanel")).ProfilPanel,
  },
  tagebuch: {
    title: "Tagebuch",
    menu: "panels.toggleTagebuch",
    size: [420, 320],
    least: [300, 160],
    beside: "positions",
    load: async () => (await import("../positions/journal/TagebuchPanel")).TagebuchPanel,
  },
  protokoll: {
    title: "Protokoll",
    menu: "panels.toggleProtokoll",
    size: [420, 320],
    least: [300, 120],
    beside: "positions",
    load: async () => (await import("../positions/protocol/ProtokollPanel")).ProtokollPanel,
  },
  footprint: {
    title: "Footprint Chart",
    menu: "panels.toggleFootprint",
    size: [420, 320],
    least: [360, 220],
    symbols: ["XAUUSD", "BTCUSD"],
    timeframe: "H1",
    beside: "market",
    load: async () => (await import("./FootprintPanel")).FootprintPanel,
  },
  volumeProfile: {
    title: "Volume Profile",
    menu: "panels.toggleVolumeProfile",
    size: [420, 320],
    least: [300, 200],
    symbols: ["XAUUSD", "XAUUSD"],
    beside: "market",
    load: async () => (await import("../analytics/profiles/zones/VolumeProfilePanel")).VolumeProfilePanel,
  },
  dom: {
    title: "DOM / Orderbook",
    menu: "panels.toggleDom",
    size: [420, 320],
    least: [260, 200],
    symbols: ["XAUUSD", "BTCUSD"],
    beside: "market",
    load: async () => (await import("../analytics/ladder/DomLadderPanel")).DomLadderPanel,
  },
  liquidityHeatmap: {
    title: "Orderbuch-Heatmap",
    menu: "panels.toggleLiquidityHeatmap",
    size: [420, 320],
    least: [320, 200],
    symbols: ["XAUUSD", "BTCUSD"],
    beside: "market",
    load: async () => (await import("../analytics/heatmap/LiquidityHeatmapPanel")).LiquidityHeatmapPanel,
  },
  liquidationHeatmap: {
    title: "Liquidationen",
    menu: "panels.toggleLiquidationHeatmap",
    size: [420, 320],
    least: [320, 260],
    symbols: ["XAUUSD", "BTCUSD"],
    beside: "market",
    load: async () => (await import("../analytics/liquidations/LiquidationsPanel")).LiquidationsPanel,
  },
} satisfies Record<string, PanelRow>;

export type PanelId = keyof typeof ROWS;

export const PANELS: Readonly<Record<PanelId, PanelRow>> = ROWS;
export const PANEL_IDS = Object.keys(ROWS) as PanelId[];

export const isPanelId = (id: unknown): id is PanelId => typeof id === "string" && Object.hasOwn(ROWS, id);
