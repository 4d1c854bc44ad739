import { isRecord } from "../../../src/page-api/is-record";
import { panelTitle } from "./panel-titles";

/** A panel of a workspace, in the dock or in a window. */
export interface PanelRecord {
  /** Unique in the workspace. */
  id: string;
  component: string;
  title: string;
  params?: Record<string, unknown>;
}

/** Returns the panels of a stored dock layout, or null if it has none. */
export function panelsFromDockModel(model: unknown): PanelRecord[] | null {
  if (!isRecord(model) || !isRecord(model.panels)) return null;
  const panels = Object.values(model.panels).flatMap((panel) => {
    if (!isRecord(panel) || typeof panel.id !== "string" || typeof panel.contentComponent !== "string") return [];
    const { id, contentComponent: component, title, params } = panel;
    const record: PanelRecord = { id, component, title: typeof title === "string" ? title : panelTitle(component) };
    if (isRecord(params)) record.params = params;
    return [record];
  });
  return panels.length > 0 ? panels : null;
}

/** The panels that the commands "new chart", "new positions" and "new trade" open. */
export const NEW_PANELS = {
  chart: { title: "Chart", params: { symbol: "EURUSD", timeframe: "H1" }, group: "blue" },
  positions: { title: "Positions", params: undefined, group: "none" },
  trade: { title: "Trade", params: undefined, group: "none" },
} as const;
export type NewPanelKind = keyof typeof NEW_PANELS;

const MAIN_CHART = "chart-main";

interface NewPanel extends PanelRecord {
  /** The id of an open panel of the same kind. In the dock, the new panel becomes a tab beside that panel. */
  last: string | undefined;
}

/**
 * Returns an additional panel with an unused number, such as "chart-2". Exception: if the main chart is closed, a new
 * chart becomes the main chart, because no other menu item opens the main chart.
 */
export function newPanel(ids: readonly string[], kind: NewPanelKind): NewPanel {
  const { title, params } = NEW_PANELS[kind];
  const same = ids.filter((id) => id === kind || id.startsWith(`${kind}-`));
  const panel = { component: kind, last: same.at(-1), ...(params && { params: { ...params } }) };
  if (kind === "chart" && !ids.includes(MAIN_CHART)) return { ...panel, id: MAIN_CHART, title };
  let number = same.length + 1;
  while (ids.includes(`${kind}-${number}`)) number += 1;
  return { ...panel, id: `${kind}-${number}`, title: `${title} ${number}` };
}
