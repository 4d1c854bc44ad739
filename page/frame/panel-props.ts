/** What the workspace passes to each panel. A panel uses only the props that it needs. */
export interface PanelProps {
  /** The id of the panel, which is unique in the workspace. The panel stores its own state under this id. */
  panelId: string;
  symbol?: string;
  timeframe?: string;
  modus?: string;
  tage?: number;
  /** Changes the title of the panel's tab or window. */
  setTitle?: (title: string) => void;
}

/**
 * Which panels change their size first when the size of the dock changes: those with "gives" (charts), then those with
 * "keeps", and those with "last" (order tickets) only at the end.
 */
export const ROLES = ["gives", "keeps", "last"] as const;
export type Role = (typeof ROLES)[number];
