/** Every kind of panel, in the order of the registry. */
export const PANEL_IDS = [
  "chart",
  "watchlist",
  "trade",
  "positions",
  "history",
  "account",
  "ai",
  "pending",
  "calendar",
  "news",
  "coach",
  "whale",
  "marketWeather",
  "marktkompass",
  "profil",
  "tagebuch",
  "protokoll",
  "footprint",
  "volumeProfile",
  "dom",
  "liquidityHeatmap",
  "liquidationHeatmap",
] as const;

export type PanelId = (typeof PANEL_IDS)[number];

export const isPanelId = (id: unknown): id is PanelId => PANEL_IDS.includes(id as PanelId);
