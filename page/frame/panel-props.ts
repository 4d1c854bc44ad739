/** What the workspace hands to a panel's content; each takes what it needs. */
export interface PanelProps {
  /** The instance id, unique in the workspace: the panel keeps its own state under it. */
  panelId: string;
  symbol?: string;
  timeframe?: string;
  modus?: string;
  tage?: number;
  /** Retitles the panel's tab or window. */
  setTitle?: (title: string) => void;
}

/** Who takes the difference when the dock becomes larger or smaller: charts first, the order ticket last. */
export const ROLES = ["gives", "keeps", "last"] as const;
export type Role = (typeof ROLES)[number];
