import { isRecord } from "../../../src/page-api/is-record";
import { panelTitle } from "./panel-titles";

/** A panel of a workspace, whichever way the workspace lays it out. */
export interface PanelRecord {
  /** Unique in the workspace. */
  id: string;
  component: string;
  title: string;
  params?: Record<string, unknown>;
}

/** The panels of a serialised dock layout, null when it has none. */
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

/** For one more panel of a kind: a number that none of them has, and the id of the last one that is there. */
export function nextPanelNumber(ids: readonly string[], kind: string): { number: number; last: string | undefined } {
  const first = kind === "chart" ? "chart-main" : kind;
  const same = ids.filter((id) => id === first || id.startsWith(`${kind}-`));
  let number = same.length + 1;
  while (ids.includes(`${kind}-${number}`)) number += 1;
  return { number, last: same.at(-1) };
}

/** What the commands "new chart", "new positions" and "new trade" open. */
export const NEW_PANELS = {
  chart: { title: "Chart", params: { symbol: "EURUSD", timeframe: "H1" }, group: "blue" },
  positions: { title: "Positions", params: undefined, group: "none" },
  trade: { title: "Trade", params: undefined, group: "none" },
} as const;
export type NewPanelKind = keyof typeof NEW_PANELS;
